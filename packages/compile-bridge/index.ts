// The platform's tools can fail and still exit 0. A damaged log and a run without a result therefore count as errors,
// and every run has a new temporary log folder.
export { detectToolchain, isStoreOfVm } from './detect-toolchain'
export { TASK_ITEM } from './log-item'
export { asksForFullCompile, runCompiler } from './run-compiler'
export { runStageTool } from './run-stage-tool'
export { extractTodoTasks } from './todo-tasks'
export type * from './types'
