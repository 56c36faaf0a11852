// What a successful run on a copy of samples/ prints, without the "[selftest] " prefix. Only the whole-run test
// reads this list, and each entry must match exactly one line. A string is the whole line; a pattern is for a line
// with a varying value. The texts are typed out, not imported, so that a runner that changes or drops a check is
// noticed.
export const EXPECTED_LINES: (string | RegExp)[] = [
  // Go to definition and CDATA

  // Scaffolding and deployable package

  // Saving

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
