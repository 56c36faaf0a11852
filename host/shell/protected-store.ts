import { messageOf } from '@tarn-forge/common/ipc-result'
import type { ProtectedStore } from './desktop-shell'

/** The part of the keyring library that this module uses. */
export interface Keyring {
  findCredentialsAsync(service: string, target?: string): Promise<{ account: string; password: string }[]>
  Entry: {
    new (service: string, account: string, options?: { linux?: { store?: 'secret-service' } }): Entry
    withTarget(target: string, service: string, account: string): Entry
  }
}
interface Entry {
  setPassword(password: string): void
  deletePassword(): boolean
}

const READ_TIMEOUT_MS = 20_000

/** Without this option, Linux would fall back to the kernel keyring, which is cleared at reboot. */
const PERSISTENT_STORE = { linux: { store: 'secret-service' } } as const

/**
 * Secrets in the store of the user's account: the Credential Manager of Windows, the keychain of macOS, the Secret
 * Service of a Linux desktop. They are read once, here; a machine without such a store keeps them in memory.
 */
export async function openProtectedStore(
  service: string,
  loadKeyring: () => Promise<Keyring> = () => import('@napi-rs/keyring'),
): Promise<ProtectedStore> {
  const isWindows = process.platform === 'win32'
  let keyring: Keyring
  // Windows can only search entries by target prefix, so set the target instead of using the library's default.
  const entry = (name: string) =>
    isWindows
      ? keyring.Entry.withTarget(`${service}/${name}`, service, name)
      : new keyring.Entry(service, name, PERSISTENT_STORE)
  try {
    keyring = await loadKeyring()
    entry('probe')
  } catch {
    return memoryStore()
  }

  let secrets: Record<string, string> | null = null
  try {
    const found = await withReadTimeout(
      keyring.findCredentialsAsync(service, isWindows ? `${service}/*` : undefined),
    )
    secrets = Object.fromEntries(found.map(({ account, password }) => [account, password]))
  } catch (error) {
    console.error(`The stored secrets could not be read: ${messageOf(error)}`)
  }
  return {
    lastsForRunOnly: false,
    values: () => secrets,
    set(name, value) {
      entry(name).setPassword(value)
      if (secrets) secrets = { ...secrets, [name]: value }
    },
    remove(name) {
      entry(name).deletePassword()
      if (secrets) delete secrets[name]
    },
  }
}

/** The system may prompt the user to unlock the store; start-up must not wait for that indefinitely. */
async function withReadTimeout<T>(reading: Promise<T>): Promise<T> {
  let timer: NodeJS.Timeout | undefined
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error('the store did not respond')), READ_TIMEOUT_MS)
  })
  return Promise.race([reading, limit]).finally(() => clearTimeout(timer))
}

function memoryStore(): ProtectedStore {
  const secrets: Record<string, string> = {}
  return {
    lastsForRunOnly: true,
    values: () => secrets,
    set(name, value) {
      secrets[name] = value
    },
    remove(name) {
      delete secrets[name]
    },
  }
}
