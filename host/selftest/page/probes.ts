// The entry point of the probes' bundle: every export can be run by its name.

export { explorerOps } from './explorer-ops'
export * from './extension-flow'
export * from './file-lifecycle'
export * from './language'
export * from './language'
export * from './model-menu'
export * from './project-dialogs'
export * from './projects-pane'
export * from './save'
export * from './scaffold'
export * from './workspace'
