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

/** A command is a slash and a word. Anything else that begins with a slash is a prompt, such as a pasted comment. */
export function parseSlashCommand(text: string): ParsedSlashCommand | undefined {
  const [, name, arg = ''] = /^(\/(?:[\w-]+(?!\S)|$))\s*(.*)$/s.exec(text.trim()) ?? []
  return name ? { name: name.toLowerCase(), arg } : undefined
}

/** Returns the commands that complete the text; none once a name is typed in full. */
export function matchSlashCommands(text: string): SlashCommand[] {
  const prefix = text.toLowerCase()
  return chatSlashCommands.filter(({ name }) => prefix && name !== prefix && name.startsWith(prefix))
}

/** Returns why the command can't run, or undefined if it can. */
export function findSlashProblem({ name, arg }: ParsedSlashCommand): string | undefined {
  const command = chatSlashCommands.find((known) => known.name === name)
  if (!command) return `unknown command ${name} — /help lists the commands`
  return arg && !command.argumentHint ? `${name} stands alone — remove the text after it` : undefined
}

export function slashUsage({ name, argumentHint }: SlashCommand): string {
  return argumentHint ? `${name} ${argumentHint}` : name
}

export const slashHelpText = chatSlashCommands.map(slashUsage).join(' · ')
