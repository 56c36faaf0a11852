import { startStandInServer } from './stand-in-server'

/** Starts the Reporting Services stand-in. */
export const startReportServer = (port = '0') => startStandInServer('report-server', [port])
