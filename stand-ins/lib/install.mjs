// Installs a stand-in where the application looks for the real tool, and prints the path of the launcher.
import { writeLauncher } from './launcher.mjs'

const [name, target, options = '{}'] = process.argv.slice(2)
if (!target) {
  console.error('usage: npm run stand-in -- <stand-in> <path of the tool> [options as JSON]')
  process.exit(2)
}
console.log(writeLauncher(name, target, options))
