import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import type { ElementDesigner, ElementLookups } from './element-designer'
import type { UncheckedIntent } from './intent-fields'
import { openDesigner } from './open-designer'

const lookups: ElementLookups = {
  findEdt: async () => undefined,
  findMenuItemTypes: async () => [],
  findDataSourceFields: async () => undefined,
  findDataSourceElement: async () => null,
  findMemberUses: async () => ({ uses: [], partial: false }),
}

function open(relPath: string, text: string): ElementDesigner {
  const formExtensions = relPath.startsWith('AxForm') ? [] : undefined
  const opened = openDesigner(lookups, { relPath, text, formExtensions })
  if (!opened.ok) throw new Error(opened.reason)
  return opened.value
}

/** As for a designer in the worker, which gets the history as JSON. */
async function openLaterVersion(relPath: string, text: string, former: ElementDesigner) {
  const later = open(relPath, text)
  await later.repeatHistory(JSON.parse(JSON.stringify(former.recordedHistory())))
  return later
}

function stateOf(designer: ElementDesigner) {
  const { state, formState } = designer.snapshot({
    canUndo: false,
    canRedo: false,
    dirty: false,
    revision: 0,
  })
  return formState ?? state
}

async function textOf(designer: ElementDesigner) {
  const saved = await designer.serialize()
  return saved.ok ? saved.xml : saved.reason
}

const FIELD =
  '<AxTableField xmlns=""\n\t\t\ti:type="AxTableFieldInt">\n\t\t\t<Name>Theirs</Name>\n\t\t</AxTableField>'

test.each(
  [
    ['AxTable/DemoRentalTable.xml', /\t<Fields>\n(?=\t\t<AxTableField )/, `$&\t\t${FIELD}\n`],
    ['AxEnum/DemoFuelType.xml', /<Name>DemoFuelType</, '<Name>Theirs<'],
    ['AxForm/DemoRentalTable.xml', /<Name>DemoRentalTable</, '<Name>Theirs<'],
  ].flatMap(([path, from, to]) => [1, 2, 3, 4, 5].map((seed) => [path, seed, from, to] as const)),
)('random edits of %s go on in its later version, seed %i', async (path, seed, from, to) => {
  const change = (text: string) => text.replace(from as RegExp, to as string)
  let fileText = readFileSync(new URL(`../../samples/DemoFleet/DemoFleet/${path}`, import.meta.url), 'utf8')
  let state = seed
  const random = (below: number) => (state = (state * 48271) % 2147483647) % below
  const former = open(path as string, fileText)
  for (let step = 0; step < 30; step++) {
    const choice = random(10)
    if (choice === 0) former.undo()
    else if (choice === 1) former.redo()
    else if (choice > 2) await former.execute(randomIntent(stateOf(former).nodeIds, random))
    else {
      const saved = await former.serialize()
      if (!saved.ok) continue
      fileText = saved.xml
      former.markSaved()
    }
  }

  const later = await openLaterVersion(path as string, change(fileText), former)
  const expectSame = async () => expect(await textOf(later)).toBe(change(await textOf(former)))
  expect(stateOf(later).unrepeated).toBeUndefined()
  expect(later.isDirty()).toBe(former.isDirty())
  await expectSame()
  for (; later.undo().ok; await expectSame()) former.undo()
  for (; later.redo().ok; await expectSame()) former.redo()
  expect(former.redo().ok).toBe(false)
})

function randomIntent(nodeIds: string[], random: (below: number) => number): UncheckedIntent {
  const nodeId = nodeIds[random(nodeIds.length)]!
  const value = `N${random(1000)}`
  const intents: UncheckedIntent[] = [
    ...['Label', 'HelpText', 'Name'].map((key) => ({ kind: 'set-property', nodeId, key, value })),
    { kind: 'set-property', nodeId, key: 'Label' },
    { kind: 'add-node', widgetType: ['String', 'Group', 'Grid'][random(3)], anchorNodeId: nodeId },
    { kind: 'reorder', nodeId, index: random(4) },
    { kind: 'remove-node', nodeId },
  ]
  return intents[random(intents.length)]!
}
