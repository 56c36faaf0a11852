// The entry point of the probes' bundle: every export can be run by its name.

export { explorerOps } from './explorer-ops'
export * from './language'
export * from './save'
export * from './scaffold'
