/** A request to a worker. The method's arguments are further fields of the same record. */
export interface WorkerRequest {
  id: number
  method: string
  [argument: string]: unknown
}

export type WorkerReply = { id: number; result: unknown } | { id: number; error: string }
