import { createEmitter } from '@tarn-forge/common/emitter'

/** What the command palette lists and runs. */
export interface CommandSpec {
  /** An area and a name, such as "file.saveAll". */
  id: string
  title: string
  category?: string
  /** Shown only; whoever owns the key handles it. */
  keybinding?: string
  /** Default true. A function is asked anew each time. */
  enabled?: boolean | (() => boolean)
  run(): void
}

export interface CommandRegistry {
  /** Refuses an id that is taken. The answer unregisters. */
  register(spec: CommandSpec): () => void
  get(id: string): CommandSpec | undefined
  /** In the order of their registration. */
  list(): CommandSpec[]
  /** False for an id that names no command. */
  isEnabled(command: string | CommandSpec): boolean
  /** False when the command is disabled, unknown or failed; a failure is on the console. */
  run(id: string): boolean
  onDidChange(listener: () => void): () => void
}

export function createCommandRegistry(): CommandRegistry {
  const commands = new Map<string, CommandSpec>()
  const changed = createEmitter<[]>()

  const registry: CommandRegistry = {
    register(spec) {
      validateCommandSpec(spec)
      const { id } = spec
      if (commands.has(id)) throw new Error(`command registry: duplicate command id "${id}"`)
      commands.set(id, spec)
      changed.emit()
      return () => {
        if (commands.delete(id)) changed.emit()
      }
    },
    get: (id) => commands.get(id),
    list: () => [...commands.values()],
    isEnabled(command) {
      const spec = typeof command === 'string' ? commands.get(command) : command
      if (!spec) return false
      const { enabled = true } = spec
      if (typeof enabled === 'boolean') return enabled
      try {
        return enabled()
      } catch {
        return false // what can't tell its state had better not run
      }
    },
    run(id) {
      const spec = commands.get(id)
      if (!spec || !registry.isEnabled(spec)) return false
      try {
        spec.run()
        return true
      } catch (error) {
        console.error(`command registry: run("${id}") failed`, error)
        return false
      }
    },
    onDidChange: changed.on,
  }
  return registry
}

function validateCommandSpec({ id, title, run }: CommandSpec): void {
  const isText = (value: unknown) => typeof value === 'string' && value.trim() !== ''
  if (!isText(id)) throw new Error('command registry: spec.id must be a non-empty string')
  if (!isText(title)) throw new Error(`command registry: spec "${id}" needs a non-empty title`)
  if (typeof run !== 'function') throw new Error(`command registry: spec "${id}" needs a run() function`)
}
