import { messageOf } from '@tarn-forge/common/ipc-result'
import { boot } from './boot'

boot().catch((error: unknown) => {
  console.error(messageOf(error))
  process.exit(1)
})
