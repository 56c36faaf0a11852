/**
 * The variables that `git rev-parse --local-env-vars` lists: git sets them for the commands of its aliases and hooks, and
 * shells can export them. GIT_CONFIG_COUNT is not among these, because users add settings with it.
 */
const LOCAL_VARIABLES = [
  'GIT_ALTERNATE_OBJECT_DIRECTORIES',
  'GIT_COMMON_DIR',
  'GIT_CONFIG',
  'GIT_CONFIG_PARAMETERS',
  'GIT_DIR',
  'GIT_GRAFT_FILE',
  'GIT_IMPLICIT_WORK_TREE',
  'GIT_INDEX_FILE',
  'GIT_INTERNAL_SUPER_PREFIX',
  'GIT_NO_REPLACE_OBJECTS',
  'GIT_OBJECT_DIRECTORY',
  'GIT_PREFIX',
  'GIT_REPLACE_REF_BASE',
  'GIT_SHALLOW_FILE',
  'GIT_WORK_TREE',
]

/** With these variables, every git that this process starts would work on another repository than it is told to. */
export function removeLocalGitVariables(): void {
  for (const name of LOCAL_VARIABLES) delete process.env[name]
}
