import { createConnection } from 'vscode-languageserver/node'
import { startServer } from './server'

// The transport is chosen by the command-line arguments, normally --stdio.
startServer(createConnection())
