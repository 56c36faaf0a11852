import type { ShownContext } from '../../host/environment/channels'

/** Returns what the host pushes to "context.onChanged" when another metadata folder is opened. */
export function contextWith(root: string): [context: ShownContext, isOtherRoot: boolean] {
  const environment = { kind: 'local-onebox', name: root, metadataRoot: root } as const
  return [{ number: 2, environment, root, otherFolder: null, workspace: null }, true]
}
