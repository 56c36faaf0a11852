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
  'PASS: panes anchored at boot (sidebar/editor visible, workbench meets statusbar, statusbar bottom)',
  'PASS: activity bar present at 48px',
  /^PASS: disk model scan returned [1-9]\d* models \(B11\)$/,
  'PASS: sidebar toggles via menu:toggle-sidebar channel (hide + restore)',
  'PASS: build state reveals panel with OUTPUT tab active, panes mounted (B16)',
  'PASS: layout holds at 800x600 (UX-1 floor)',
  'PASS: menu:toggle-chat activates AI CHAT tab, second toggle hides panel',

  // Menus
  'PASS: menu:edit-find opens the editor find widget (G4.1)',
  'PASS: menu:edit-find-in-files reveals the Search view (G4.1)',
  /^PASS: menu:run-start-build opens the model picker \([1-9]\d* models\), Cancel dismisses \(G4\.2\)$/,
  'PASS: edit-menu setup selected beta in the active editor (S1)',
  'PASS: menu:edit-copy put the selection on the OS clipboard (S1)',
  'PASS: menu:edit-cut removed the selection and clipboard holds it (S1)',
  'PASS: menu:edit-paste inserted clipboard text at the cursor (S1)',
  'PASS: menu:edit-undo reverted the paste (S1)',
  'PASS: menu:edit-redo re-applied the paste (S1)',
  'PASS: regression setup — alpha selected, focus on a title-bar menu button (S1)',
  'PASS: menu:edit-cut works with focus on a title-bar menu button (S1 regression)',
  'PASS: menu:edit-undo works with focus on a title-bar menu button (S1 regression)',

  // Terminal and chat
  'PASS: panel tab strip contains a TERMINAL tab (G4.6)',
  'PASS: typed echo round-trips through the real PTY into the terminal buffer (G4.6)',
  'PASS: chat header buttons fully inside the chat view at 800x600 (Auto, History, + New Chat) (G4.3)',
  'PASS: chat:setAutoApprove round-trips true then false via chat:state (left OFF) (G4.5)',
  'PASS: chat sessions IPC shape (newSession + listSessions metadata, bogus load rejected) (G4.4)',
  'SKIP: live chat prompt round-trip — no API key configured',

  // Git
  'PASS: git-remote IPC surface (state/prefs) live through the real bridge script',
  'PASS: git-remote auto-fetch pref persists (default OFF, round-trip true→false)',
  'PASS: git-remote sync section + status-bar branch segment rendered',
  'PASS: git-remote bare-repo round-trip (publish/fetch/pull/push, ahead/behind + incoming/outgoing correct)',
  'PASS: git-local fixture — modify 2, stage 1, commit staged-only (exactly 1), discard reverts the other',

  // Projects and object creation
  'PASS: menu:file-new-project opens the New F&O Project wizard (name/model/location/AI seed), Cancel dismisses',
  'PASS: xpp:project-new window event opens the same wizard (handler-pair convergence)',
  'PASS: menu:file-open-project routes to the open dialog (selftest-cancel — no wizard, no crash)',
  'PASS: projects-pane-v2 (per-type icons, full context menus, grouping regroups + persists via uiState, scaffold->addElement round trip)',
  'PASS: aot-extension-flow (context row, suggestion card, accept → addReference → generate → addElement → open)',
  'PASS: wizard-enum entry — xpp:new-object kind:wizard opened the shell',
  'PASS: wizard-enum preview->commit into DemoFleet/DemoFleet (preview bytes == commit bytes, wx re-commit refused)',

  // Project AI artifacts and explorer operations
  'PASS: project-ai-artifacts (lazy seed touches nothing else; wx write + -2 suffix; ../absolute/no-project refusals; listArtifacts empty-state)',
  'PASS explorer-ops: mkdir -> new file -> rename -> delete, tree reflected each step',
  'PASS explorer-ops: .. escape and reserved Windows name refused by main',
  'PASS explorer-ops: workspace clear hands the tree back to the AOT view',

  // Model menu, file lifecycle and workspace
  'PASS: model-menu native rows (Model between View/Run: Create Model… | Update Model Parameters… | View Model Dependencies… | Manage Model References… | Delete Model… | Build Model…)',
  'PASS: model-menu title-bar mirror matches the native rows',
  'PASS: model-menu rows route to xpp:model-* window events (native bridge)',
  'PASS: model-menu title-bar click relays menu:model-create to xpp:model-create',
  'PASS file-lifecycle: new text file opened an untitled editor (explicit untitled: URI, dirty on edit)',
  /^PASS file-lifecycle: save-as wrote .+_filelifecycle-selftest\.xpp and replaced the untitled model with an explicit file:\/\/ URI \(B3\)$/,
  'PASS file-lifecycle: close editor removed the saved tab (clean close, no prompt)',
  'PASS file-lifecycle: open file… reopened the on-disk content in a tab',
  'PASS file-lifecycle: LSP attached to the newly saved file (hover on ttsBegin)',
  'PASS file-lifecycle: F12 on SalesTable in the newly saved file navigated to AxTable/SalesTable.xml',
  /^PASS: workspace root set via IPC and persisted to settings\.json \(.+xpp-ws-selftest-\w+\)$/,
  'PASS: workspace:changed event fired to the renderer on set',
  /^PASS: window title shows "xpp-ws-selftest-\w+ — Tarnforge" with the workspace open \(dirty dot preserved\)$/,
  'PASS: Open Recent MRU recorded the opened folder',
  'PASS: Close Folder cleared the workspace root (state + settings.json)',
  'PASS: workspace:changed event fired to the renderer on close',
  /^PASS: window title restored to the pre-workspace form after Close Folder \(".+"\)$/,

  // End steps
  /^PASS: relaunch loaded [1-9]\d* elements from cache in \d+ms$/,
]
