// The worker thread that indexes source code, started by the index worker.
import { workerData } from 'node:worker_threads'
import { serveSourceThread } from '@tarn-forge/metadata-index/serve-source-thread'
import type { SourceThreadData } from '@tarn-forge/metadata-index/source-thread'

serveSourceThread(workerData as SourceThreadData)
