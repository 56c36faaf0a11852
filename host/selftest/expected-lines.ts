// What a successful run on a copy of samples/ prints, without the "[selftest] " prefix. Only the whole-run test
// reads this list, and each entry must match exactly one line. A string is the whole line; a pattern is for a line
// with a varying value. The texts are typed out, not imported, so that a runner that changes or drops a check is
// noticed.
export const EXPECTED_LINES: (string | RegExp)[] = [
  // Go to definition and CDATA
  /^PASS: status bar populated \(".+"\)$/,
  /^PASS: explorer summary has [1-9]\d* models$/,
  'PASS: hover on ttsBegin returned content',
  'PASS: provider chain resolved SalesTable -> AxTable/SalesTable.xml',
  'PASS: xpp.goToDefinition action navigated the editor to AxTable/SalesTable.xml',
  'PASS: status store reports lsp.languageFeatures = full (S3)',
  /^PASS: broken statement inside AxClass CDATA produced a marker at XML line 1[34] \(S4\)$/,
  'PASS: F12 on a SalesTable reference inside CDATA navigated to AxTable/SalesTable.xml (S4)',
  'PASS: AxEdt XML still shows zero squiggles (S4 regression)',

  // Scaffolding and deployable package
  'PASS: table extension generated via "F1 palette -> X++: New Table Extension -> modal -> Generate" and opened in editor',
  'PASS: class extension generated via "File menu -> New X++ Object -> New Class Extension -> modal -> Generate" and opened in editor',
  'PASS: palette action X++: Create Deployable Package… registered',
  /^PASS: menu -> modal -> IPC -> visible result \("FAILED: .+"\)$/,

  // Saving
  /^PASS: save flow wrote .+_savetest\.xpp \(dirty -> saved, content on disk\)$/,
  'PASS: build start flushed 1 dirty buffer(s) via build:save-dirty before compiling (S2)',
  /^PASS: dirty buffer landed on disk at .+_s2-dirty-build\.xpp before the compile \(S2\)$/,
  /^PASS: build outcome stated explicitly \("--- Build unavailable: .+ ---"\) — no silent green \(S2\)$/,

  // Layout

  // Menus

  // Terminal and chat

  // Git

  // Projects and object creation

  // Project AI artifacts and explorer operations
  'PASS: project-ai-artifacts (lazy seed touches nothing else; wx write + -2 suffix; ../absolute/no-project refusals; listArtifacts empty-state)',
  'PASS explorer-ops: mkdir -> new file -> rename -> delete, tree reflected each step',
  'PASS explorer-ops: .. escape and reserved Windows name refused by main',
  'PASS explorer-ops: workspace clear hands the tree back to the AOT view',

  // Model menu, file lifecycle and workspace

  // End steps
  /^PASS: relaunch loaded [1-9]\d* elements from cache in \d+ms$/,
]
