/*
 * Defines tools and runs the calls that the model makes. `defineTool` adds argument checking to a
 * tool, and `dispatchTool` finds a tool by name, lets it read the JSON arguments and passes them
 * to its `run`. Errors are thrown anywhere along this path and become a result in one place.
 */
import { failedWith } from '@tarn-forge/common/ipc-result'
import { parseJson } from '@tarn-forge/common/parse-json'
import { isRecord } from '@tarn-forge/common/type-guards'
import { checkValue, type ObjectSchema, type ValueOf } from './schema'
import type { ChatToolSpec, ToolContext, ToolDispatchResult, ToolOutput } from './types'

/** Runs one call of the model. Never rejects: a failure becomes an error that the model can react to. */
export async function dispatchTool(
  context: ToolContext,
  tools: ChatToolSpec[],
  name: string,
  argumentsJson: string,
): Promise<ToolDispatchResult> {
  try {
    const tool = tools.find((known) => known.name === name)
    if (!tool)
      throw new Error(`unknown tool "${name}"; use one of ${tools.map((known) => known.name).join(', ')}`)
    // The `await` must stay inside the `try`; without it, a rejected `run` would escape the
    // `catch`. Bad arguments throw before the tool starts, so they have no effect.
    return { ok: true, ...(await tool.run(context, tool.readArguments(argumentsJson))) }
  } catch (error) {
    return failedWith(error)
  }
}

export function toolDefinitions(tools: ChatToolSpec[]) {
  return tools.map(({ name, description, parameters }) => ({ name, description, parameters }))
}

/** Makes a tool whose `run` receives checked arguments, typed by `parameters`. */
export function defineTool<const S extends ObjectSchema>(
  tool: Omit<ChatToolSpec, 'parameters' | 'readArguments' | 'run'> & {
    parameters: S
    /** Returns the text for the model, or more. */
    run(context: ToolContext, args: ValueOf<S>): Promise<string | ToolOutput>
  },
): ChatToolSpec {
  const known = Object.keys(tool.parameters.properties ?? {})
  return {
    ...tool,
    readArguments(json) {
      // A tool without required parameters may be called with empty text, which counts as `{}`.
      const args = parseJson(json.trim() || '{}')
      if (!isRecord(args))
        throw new Error(
          'the arguments are not a valid JSON object; if the reply was cut off for its length, send less at once',
        )
      // Checked before the values, so a misspelled name is reported along with the names that the
      // tool takes.
      const unknown = Object.keys(args).find((key) => !known.includes(key))
      if (unknown) throw new Error(`unknown argument "${unknown}"; ${tool.name} takes ${known.join(', ')}`)
      return checkValue(tool.parameters, args, 'arguments')
    },
    async run(context, args) {
      // The cast checks nothing. It relies on `args` coming from `readArguments` of the same tool,
      // as in `dispatchTool`.
      const output = await tool.run(context, args as ValueOf<S>)
      return typeof output === 'string' ? { result: output } : output
    },
  }
}
