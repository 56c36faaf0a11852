/*
 * Answers messages on a port by writing to the source database, and counts each handled message in
 * shared memory so that a blocked sender can wake. File batches run to the end within the message
 * handler, while adding names is spread over several turns. All work shares one lazily opened
 * connection and one list of unreadable files, which each reply empties.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { errorCode } from '@tarn-forge/common/error-code'
import { messageOf } from '@tarn-forge/common/ipc-result'
import type Database from 'better-sqlite3'
import {
  HANDLED,
  IS_URGENT,
  type SourceThreadData,
  type SourceThreadMessage,
  type SourceThreadReply,
} from './source-thread'
import { createSourceWriter, type SourceWriter } from './source-writer'
import { openSourceFile } from './store'

/** Handles the messages of `createThreadIndexer`. */
export function serveSourceThread({ path, port, state }: SourceThreadData): void {
  const unreadable: string[] = []
  let opened: { db: Database.Database; writer: SourceWriter } | undefined
  let isClosed = false

  // Open the file before it is needed: it stays usable if somebody deletes it later.
  try {
    open()
  } catch {
    // The next message tries again and reports the error.
  }

  port.on('message', (message: SourceThreadMessage) => {
    if (message === 'close') close()
    else if (message === 'addNames') void addNames().catch((error: unknown) => reply('names', 0, error))
    else writeFiles(message)
    // Counted after the handler returns, so a sender that wakes up finds the reply to a file batch
    // already on the port, or the connection closed. For `addNames`, only the first step has run
    // by then.
    Atomics.add(state, HANDLED, 1)
    Atomics.notify(state, HANDLED)
  })

  function close() {
    isClosed = true
    opened?.db.close()
    port.close()
  }

  function writeFiles({ files, withNames, isUrgent }: Exclude<SourceThreadMessage, string>) {
    // Checked anew on each call, so a batch that has already begun can end early once the sender
    // blocks.
    const shouldStop = () => !isUrgent && Atomics.load(state, IS_URGENT) === 1
    try {
      const { db, writer } = open()
      reply('files', db.transaction(() => writer.write(files, withNames, shouldStop)).immediate())
    } catch (error) {
      reply('files', 0, error)
    }
  }

  async function addNames() {
    const { db, writer } = open()
    const steps = writer.addAllNames()
    // Each step commits by itself, which lets file batches write between two steps.
    while (!db.transaction(() => steps.next()).immediate().done) {
      await nextTurn()
      // A `close` handled during the pause has closed the database, so another step would fail.
      if (isClosed) return
    }
    reply('names')
  }

  function open() {
    if (!opened) {
      const db = openSourceFile(path)
      opened = { db, writer: createSourceWriter(db, unreadable) }
    }
    return opened
  }

  function reply(task: SourceThreadReply['task'], count = 0, error?: unknown) {
    const failure = error === undefined ? undefined : { code: errorCode(error), message: messageOf(error) }
    port.postMessage({
      task,
      count,
      unreadable: unreadable.splice(0),
      error: failure,
    } satisfies SourceThreadReply)
  }
}
