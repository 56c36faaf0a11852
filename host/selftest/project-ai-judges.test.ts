/*
 * Tests the artifact judge with one sound record and with variants that must fail. The fixtures
 * build on each other, from the project folder to the paths and disk contents, so a variant has to
 * state only what differs. This shows that each listed defect is enough to fail the judgement by
 * itself.
 */
import { join, resolve } from 'node:path'
import { refuse } from '@tarn-forge/common/ipc-result'
import { expect, test } from 'vitest'
import { judgeProjectAi, type ProjectAiRecord, REPORT_TEXT } from './project-ai-judges'

const folder = resolve('project')
const artifact = (name: string) => ({ name, relPath: `.tarnforge/ai/artifacts/${name}` })
const writtenTo = (relPath: string) => ({ ok: true as const, path: join(folder, relPath) })
const written = writtenTo(artifact('a.md').relPath)
/**
 * `join` gives the paths the platform's separators, which is the form that the judge looks up. The
 * sessions folder has to stay first, because a variant below removes it with `slice(1)`.
 */
const entries = [join('.tarnforge/ai/sessions'), join('.tarnforge/ai/.gitignore')]
const disk = { folder, entries, writtenText: REPORT_TEXT }
const listed = { ok: true, artifacts: [artifact('a.md'), artifact('a-2.md')] }

const record: ProjectAiRecord = {
  written,
  duplicate: writtenTo(artifact('a-2.md').relPath),
  escapeRefusal: refuse('invalid'),
  absoluteRefusal: refuse('invalid'),
  noProjectWrite: refuse('no project'),
  listed,
  noProjectListed: { ok: true, artifacts: [] },
  broadcasts: [{ channel: 'projects:changed', payload: {} }],
  disk,
}

test('a sound record passes', () => expect(judgeProjectAi(record).outcome).toBe('PASS'))

// Each change replaces whole top-level fields. The variants of `disk` therefore spread the sound
// one first; otherwise they would also lose the folder and fail for a different reason.
test.each<[string, Partial<ProjectAiRecord>]>([
  ['a refused write', { written: refuse('disk full') }],
  ['an artifact outside its folder', { written: writtenTo('a.md') }],
  ['an overwritten artifact', { disk: { ...disk, writtenText: 'v2\n' } }],
  ['a duplicate without a suffix', { duplicate: written }],
  ['a missing sessions folder', { disk: { ...disk, entries: entries.slice(1) } }],
  ['a README beside the project file', { disk: { ...disk, entries: [...entries, 'README.md'] } }],
  ['no broadcast', { broadcasts: [] }],
  ['an accepted ".."', { escapeRefusal: written }],
  ['an accepted absolute name', { absoluteRefusal: written }],
  ['a write without a project', { noProjectWrite: written }],
  ['artifacts without a project', { noProjectListed: listed }],
  ['an incomplete listing', { listed: { ok: true, artifacts: [artifact('a.md')] } }],
])('%s fails', (_name, change) => expect(judgeProjectAi({ ...record, ...change }).outcome).toBe('FAIL'))
