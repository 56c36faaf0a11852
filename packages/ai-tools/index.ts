export { createDefaultTools, SYSTEM_PROMPT, WRITE_TOOL } from './default-tools'
export { dispatchTool, toolDefinitions } from './dispatch'
export { proposeText } from './propose-text'
export type { ChatToolSpec, ToolContext, ToolDispatchResult } from './types'
