#!/usr/bin/env node
// Stands in for `whoami /groups`. Option: `elevated` (true by default).
import { beginCall } from './lib/stand-in.mjs'

const { elevated = true } = beginCall().options
const [level, sid] = elevated ? ['High', 'S-1-16-12288'] : ['Medium', 'S-1-16-8192']
console.log(`${'Group Name'.padEnd(38)} Type  SID          Attributes`)
console.log(`${'='.repeat(38)} ===== ============ ==========`)
console.log(`${`Mandatory Label\\${level} Mandatory Level`.padEnd(38)} Label ${sid}`)
