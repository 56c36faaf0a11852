/** What the user can do about a merge in the repository `root`: this program can't commit one. */
export function mergeInProgressText(root: string): string {
  return `Merge in progress — resolve each conflict in the editor, then stage it. Then commit the merge in the terminal: git -C "${root}" commit`
}
