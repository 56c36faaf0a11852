/** A command that the palette lists and runs. */
export interface CommandSpec {
  /** An area and a name, such as "file.saveAll". */
  id: string
  title: string
  category?: string
  /** Display text only: the registry doesn't bind keys. */
  keybinding?: string
  /** Default true. A function is evaluated on every check. */
  enabled?: boolean | (() => boolean)
  run(): void
}

export interface CommandRegistry {
  /** Throws if the id is already registered. Returns a function that unregisters the command. */
  register(spec: CommandSpec): () => void
  get(id: string): CommandSpec | undefined
  /** Returns the commands in registration order. */
  list(): CommandSpec[]
  /** Returns false for an unknown id. */
  isEnabled(command: string | CommandSpec): boolean
  /** Returns false if the command is unknown, disabled or throws. An exception is logged to the console. */
  run(command: string | CommandSpec): boolean
}

export function createCommandRegistry(): CommandRegistry {
  const commands = new Map<string, CommandSpec>()

  const registry: CommandRegistry = {
    register(spec) {
      validateCommandSpec(spec)
      const { id } = spec
      if (commands.has(id)) throw new Error(`command registry: duplicate command id "${id}"`)
      commands.set(id, spec)
      return () => void commands.delete(id)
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
        return false // a command whose state is unknown is treated as disabled
      }
    },
    run(command) {
      const spec = typeof command === 'string' ? commands.get(command) : command
      if (!spec || !registry.isEnabled(spec)) return false
      try {
        spec.run()
        return true
      } catch (error) {
        console.error(`command registry: run("${spec.id}") failed`, error)
        return false
      }
    },
  }
  return registry
}

function validateCommandSpec({ id, title, run }: CommandSpec): void {
  const isNonEmptyString = (value: unknown) => typeof value === 'string' && value.trim() !== ''
  if (!isNonEmptyString(id)) throw new Error('command registry: spec.id must be a non-empty string')
  if (!isNonEmptyString(title)) throw new Error(`command registry: spec "${id}" needs a non-empty title`)
  if (typeof run !== 'function') throw new Error(`command registry: spec "${id}" needs a run() function`)
}
