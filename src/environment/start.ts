/*
 * Adds the environment button to the status bar when the workbench starts.
 */
import type { Workbench } from '../workbench/workbench'
import { createEnvironmentSegment } from './environment-segment'

export function startEnvironment({ statusBar, settings }: Workbench): void {
  statusBar.addSegment('environment', createEnvironmentSegment(settings))
}
