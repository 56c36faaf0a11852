/** Sleeps synchronously, for work that must not be interleaved with other tasks on this thread. */
export function blockThread(milliseconds: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds)
}
