export interface SlashCommand {
  name: string
  argumentHint?: string
  description: string
}

export interface ParsedSlashCommand {
  /** In lower case, with its slash. */
  name: string
  arg: string
}

const chatSlashCommands: SlashCommand[] = [
  { name: '/clear', description: 'Start a new chat (this one is saved to History)' },
  { name: '/model', argumentHint: '<name>', description: 'Set the model — bare /model focuses the picker' },
  { name: '/auto', argumentHint: 'on|off', description: 'Toggle Auto mode (approve tools without asking)' },
  { name: '/help', description: 'List the composer commands' },
]

export function parseSlashCommand(text: string): ParsedSlashCommand | undefined {
  const [, name, arg = ''] = /^(\/\S*)\s*(.*)$/s.exec(text.trim()) ?? []
  return name ? { name: name.toLowerCase(), arg } : undefined
}

/** Returns the commands that complete the text; none once a name is typed in full. */
export function matchSlashCommands(text: string): SlashCommand[] {
  const prefix = text.toLowerCase()
  return chatSlashCommands.filter(({ name }) => prefix && name !== prefix && name.startsWith(prefix))
}

export function slashUsage({ name, argumentHint }: SlashCommand): string {
  return argumentHint ? `${name} ${argumentHint}` : name
}

export const slashHelpText = chatSlashCommands.map(slashUsage).join(' · ')
