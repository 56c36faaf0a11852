/*
 * Builds project data for tests. Nodes from projectElement go into projectsState, which groups
 * them by folder and derives its counts from the same list, so the parts agree unless the changes
 * override them.
 */
import type { ActiveProjectDetail, ProjectElementNode, ProjectsState } from '../../host/projects/channels'

export function projectElement(
  axType: string,
  name: string,
  changes: Partial<ProjectElementNode> = {},
): ProjectElementNode {
  // AxClass and Car give "FleetPackage/Fleet/AxClass/Car.xml". Passing an empty filePath instead
  // makes projectsState count the element as unresolved.
  const filePath = `FleetPackage/Fleet/${axType}/${name}.xml`
  return { axType, name, folder: '', filePath, startupEligible: false, ...changes }
}

/** A workspace whose only project, "Rent", is active and has these elements. */
export function projectsState(
  elements: ProjectElementNode[],
  changes: Partial<ActiveProjectDetail> = {},
): ProjectsState {
  const identity = { name: 'Rent', relPath: 'Rent/Rent.rnrproj', model: 'Fleet' }
  const inFolder = (path: string) => elements.filter(({ folder }) => folder === path)
  // The Set keeps one entry per folder, in order of first appearance. The empty path is dropped
  // because its elements are the root elements.
  const paths = [...new Set(elements.map(({ folder }) => folder))].filter(Boolean)
  return {
    ok: true,
    workspaceRoot: 'C:\\ws',
    projects: [{ ...identity, elementCount: elements.length }],
    active: {
      ...identity,
      publisher: 'Contoso',
      layer: 'USR',
      startupObjectType: '',
      startupObject: '',
      company: '',
      partition: '',
      syncDbOnBuild: false,
      rootElements: inFolder(''),
      folders: paths.map((path) => ({ path, elements: inFolder(path) })),
      unresolved: elements.filter(({ filePath }) => !filePath).length,
      indexReady: true,
      modelFolder: 'C:\\Repo\\Fleet',
      otherModelCopy: null,
      hasContentReferences: false,
      isModelMissing: false,
      ...changes,
    },
  }
}
