/*
 * Launches the application; if that fails, prints the message and exits with code 1.
 */
import { messageOf } from '@tarn-forge/common/ipc-result'
import { launch } from './launch'

launch().catch((error: unknown) => {
  console.error(messageOf(error))
  process.exit(1)
})
