import { build } from './build.mjs'

/** Before the first test in the real window: what it starts is built from the sources as they are now. */
export const setup = () => build({ ifStale: true })
