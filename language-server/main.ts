import { createConnection } from 'vscode-languageserver/node'
import { startServer } from './server'

// The arguments tell the way to the client: --stdio
startServer(createConnection())
