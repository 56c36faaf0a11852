import { build } from './build.mjs'

/** Vitest global setup: rebuilds the application, if it is out of date, before the window tests. */
export const setup = () => build({ ifStale: true })
