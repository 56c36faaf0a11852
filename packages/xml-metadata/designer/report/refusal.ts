/** Returns the error with which the report designer refuses a call. */
export function refusal(message: string): Error {
  return new Error(`report designer: ${message}`)
}
