// The program keeps the lines of the files that were saved when it started. Breakpoints are therefore sent with these
// lines (`programLine`), and stops are shown where edits have moved their statements since.
import type { Workbench } from '../workbench/workbench'
import { installBreakpointCommands } from './breakpoint-commands'
import { createBreakpointManager } from './breakpoint-manager'
import { createDebugController } from './debug-controller'

export function startDebug(workbench: Workbench): void {
  const breakpoints = createBreakpointManager(workbench)
  installBreakpointCommands(workbench, breakpoints)

  const { menus } = workbench
  const controller = createDebugController(workbench, breakpoints)
  menus.handle('menu:debug-start', controller.startDebugging)
  menus.handle('menu:debug-step-over', controller.stepOver)
  menus.handle('menu:debug-step-into', controller.stepInto)
  menus.handle('menu:debug-step-out', controller.stepOut)
}
