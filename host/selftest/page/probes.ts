// The entry point of the probes' bundle: every export can be run by its name.

export { explorerOps } from './explorer-ops'
export { sleep } from './page-access'
