/*
 * Runs the real artifact handlers against a temporary project folder and prints the verdict on
 * what they did. One set of handlers has a project and the other has none, which covers the
 * refusal and the empty listing. Results are collected first and judged afterwards, as a single
 * record.
 */
import { readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { readTextIfExists } from '../disk/regular-file'
import { createProjectAiHandlers } from '../projects/project-ai'
import { judgeProjectAi, type ProjectAiRecord, REPORT_TEXT } from './project-ai-judges'
import { withTempFolder } from './temp-folder'
import { printVerdicts, reportingErrors } from './verdict'

const PROJECT_FILE = 'SelfTestProj.rnrproj'

/** The clock is fixed, so that two artifacts with the same name collide. */
const now = () => new Date('2026-01-02T03:04:05.000Z')

/** Writes and lists artifacts in a project that has no AI folder yet. Needs no window. */
export function runProjectAiSelfTest(): Promise<void> {
  return reportingErrors('project-ai-artifacts', () =>
    withTempFolder('projectai', async (folder) => {
      printVerdicts([judgeProjectAi(await exerciseArtifacts(folder))])
    }),
  )
}

async function exerciseArtifacts(folder: string): Promise<ProjectAiRecord> {
  const absPath = join(folder, PROJECT_FILE)
  await writeFile(absPath, '{}\n')
  const broadcasts: ProjectAiRecord['broadcasts'] = []
  const withProject = createProjectAiHandlers({
    getProject: () => ({ absPath }),
    broadcast: (channel, payload) => broadcasts.push({ channel, payload }),
    now,
  })
  // Its broadcasts are dropped, so the recorded ones can come only from the handlers that have a
  // project.
  const withoutProject = createProjectAiHandlers({ getProject: () => null, broadcast() {}, now })

  const written = await withProject.writeArtifact({ name: 'My Report!', content: REPORT_TEXT })
  // The fields are evaluated from top to bottom, and the order matters. The listing follows both
  // accepted writes and so should hold two artifacts. The disk is read last, so that it also shows
  // anything that a refused request left behind.
  return {
    written,
    duplicate: await withProject.writeArtifact({ name: 'My Report!', content: 'v2\n' }),
    listed: await withProject.listArtifacts(),
    escapeRefusal: await withProject.writeArtifact({ name: '../evil', content: 'x' }),
    absoluteRefusal: await withProject.writeArtifact({ name: 'C:\\abs\\path', content: 'x' }),
    noProjectWrite: await withoutProject.writeArtifact({ content: 'x' }),
    noProjectListed: await withoutProject.listArtifacts(),
    broadcasts,
    disk: {
      folder,
      entries: await readdir(folder, { recursive: true }),
      writtenText: written.ok ? readTextIfExists(written.path) : null,
    },
  }
}
