/*
 * Checks the protected store against a fake keyring backed by a map. The tests compare what the
 * store returns from memory with what reached the map, and cover a keyring that fails on creating
 * an entry or on being read.
 */
import { expect, test } from 'vitest'
import { type Keyring, openProtectedStore } from './protected-store'

/** A fake system keyring, which can be missing or locked. */
function createKeyring(
  state: { missing?: boolean; locked?: boolean },
  stored = new Map([['apiKey', 'old']]),
) {
  class Entry {
    constructor(
      _service: string,
      readonly account: string,
    ) {
      // Opening the store creates a probe entry, so throwing here is what makes it fall back to
      // memory.
      if (state.missing) throw new Error('no store')
    }
    /**
     * Windows creates entries through this function. Ignoring the target lets the same
     * expectations hold on each platform.
     */
    static withTarget = (_target: string, service: string, account: string) => new Entry(service, account)
    setPassword(password: string) {
      if (state.locked) throw new Error('the store is locked')
      stored.set(this.account, password)
    }
    deletePassword = () => stored.delete(this.account)
  }
  const keyring: Keyring = {
    Entry,
    async findCredentialsAsync() {
      // Entries can still be created while locked, so the probe succeeds and the failure shows up
      // on reading.
      if (state.locked) throw new Error('the store is locked')
      return [...stored].map(([account, password]) => ({ account, password }))
    },
  }
  return { stored, load: async () => keyring }
}

test('secrets are read once and written through', async () => {
  const { load, stored } = createKeyring({})
  const store = await openProtectedStore('test', load)
  expect([store.values(), store.lastsForRunOnly]).toEqual([{ apiKey: 'old' }, false])
  store.set('apiKey', 'new')
  store.set('other', 'x')
  store.remove('other')
  // The map must match as well, which proves that the changes didn't stay in memory.
  expect([store.values(), [...stored]]).toEqual([{ apiKey: 'new' }, [['apiKey', 'new']]])
})

test('a locked store returns null, and a missing one falls back to memory', async () => {
  const locked = await openProtectedStore('test', createKeyring({ locked: true }).load)
  // Null tells unreadable secrets from an empty store, which would return an empty object.
  expect([locked.values(), locked.lastsForRunOnly]).toEqual([null, false])
  expect(() => locked.set('apiKey', 'new')).toThrow('the store is locked')

  const missing = await openProtectedStore('test', createKeyring({ missing: true }).load)
  missing.set('apiKey', 'new')
  expect([missing.values(), missing.lastsForRunOnly]).toEqual([{ apiKey: 'new' }, true])
})
