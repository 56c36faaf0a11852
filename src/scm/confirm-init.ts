import { bridge } from '../bridge'
import { confirmDialog } from '../widgets/dialog-prompts'

/** Asks before a repository is created, because the X++ code of a project is usually in another folder. */
export async function confirmInit(folder: string): Promise<boolean> {
  const preview = await bridge.git.initPreview(folder)
  // The request itself says why there is nothing to create.
  if (!preview) return true
  const { files, fileCount, elementCount } = preview
  const omitted = fileCount - files.length
  const list = omitted > 0 ? [...files, `… and ${omitted} more`] : files
  const shown = await bridge.git.repository()
  const advice = shown
    ? `Your other repository is ${shown.root}.`
    : 'To put it under source control, create a repository there with git in the terminal.'
  const elements =
    elementCount > 0
      ? `X++ elements among them: ${elementCount}.`
      : `There is no X++ code among them: it is outside this folder, in the packages of the metadata root. ${advice}`
  return confirmDialog({
    id: 'git-confirm',
    title: 'Initialize Repository',
    message: `The repository in ${folder} will hold ${fileCount} file(s):\n${list.join('\n')}\n\n${elements}`,
    okButton: { label: 'Initialize' },
  })
}
