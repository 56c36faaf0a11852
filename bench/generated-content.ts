// Generates the bulk that real elements have and the samples lack: long methods and many form controls.

/** Returns a number from 0 (inclusive) to 1 (exclusive). */
export type Random = () => number

/**
 * The order matters in all these lists: `createPicker` prefers the front, so the first words
 * become common and the last ones rare. Adding or moving a word changes the generated text even
 * with the same seed.
 */
export const SUBJECTS =
  'Asset Bank Budget Cash Credit Customs Direct Dispatch Docu Energy Event Excise Export Factoring Freight Grant Hotel Import Invent Kanban Labor Lease Ledger Loyalty Market Medical Mill Mine Office Order Parcel Payroll Pension Plant Port Press Prod Project Purch Quality Quota Rail Rebate Retail Route Safety Sales School Ship Site Sport Stock Supply Tax Team Tender Trade Travel Trust Vend Water Wood Yard'.split(
    ' ',
  )
export const THINGS =
  'Account Agent Article Barrel Batch Boat Box Bridge Camera Card Carrier Chair Claim Coupon Crane Crate Device Engine Fabric Filter Garden Gate House Hull Kernel Lamp Layer License Locker Machine Member Meter Motor Needle Nozzle Paper Parcel Phone Pipe Pump Rack Reel Room Sensor Shelf Signal Switch Table Tank Ticket Tool Tower Track Trailer Train Truck Turbine Unit Valve Vessel Wagon Wheel Window'.split(
    ' ',
  )
const TABLE_SUFFIXES = 'Table Line Trans Journal Parameters Group Tmp History Next'.split(' ')
const FIELD_SUFFIXES = 'Id Num Name Date Amount Qty Status Type Code Notif'.split(' ')
const VERBS = 'init find validate update calc create check set get post parm exist insert'.split(' ')
/**
 * Words such as `next`, `insert` and `return` also occur in the code, so a search for one of them
 * finds comments as well as statements.
 */
const COMMENT_WORDS =
  'the of a to is if record for and value that in be true false not next insert table return this when set new select line update from with method current'.split(
    ' ',
  )

/** A seeded generator (mulberry32), so that every run produces the same folder. */
export function createRandom(seed: number): Random {
  // `| 0` and `Math.imul` keep the arithmetic within 32 bits. The final `>>> 0` makes the number
  // unsigned, so that the quotient stays from 0 to below 1, as `Random` demands.
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let bits = Math.imul(state ^ (state >>> 15), state | 1)
    bits ^= bits + Math.imul(bits ^ (bits >>> 7), bits | 61)
    return ((bits ^ (bits >>> 14)) >>> 0) / 2 ** 32
  }
}

/** A count with a long tail: usually near `scale` or below, now and then a thousand times as much. */
export function longTailCount(random: Random, scale: number, max: number): number {
  // With a scale of 10, a draw of 0 gives 0, 0.5 gives 6 and 0.99 gives 241. A draw of exactly 1
  // would divide by zero, which the range of `Random` rules out. `max` cuts off the tail.
  return Math.min(max, Math.floor(scale * ((1 - random()) ** -0.7 - 1)))
}

/** `<Method>` elements of about 1.5 KB each. Keywords occur in most of them, identifiers range from common to rare. */
export function generateMethods(random: Random, count: number): string {
  // The helpers below draw anew at every call, so two fields in one statement usually differ. They
  // share one random sequence: an additional draw anywhere shifts everything generated after it.
  const pick = createPicker(random)
  const field = () => pick(THINGS) + pick(FIELD_SUFFIXES)
  const table = () => pick(SUBJECTS) + pick(THINGS) + pick(TABLE_SUFFIXES)
  const call = () => pick(VERBS) + pick(SUBJECTS) + pick(THINGS)
  const comment = () => Array.from({ length: 9 }, () => pick(COMMENT_WORDS)).join(' ')
  const block = (header: string, body: string) => `${header}\n        {\n            ${body}\n        }\n`
  // The order sets the frequency here too. Of the 11 statements, the first is picked in about 30%
  // of the draws and the last in about 5%.
  const statements: ((record: string) => string)[] = [
    (record) => `${record}.${field()} = this.${call()}(_${field()});`,
    (record) => block(`if (${record}.${field()} && ret)`, `ret = this.${call()}(${record});`),
    (record) => `${record}.${field()} = ${table()}::find(${record}.${field()}).${field()};`,
    () => `// ${comment()}`,
    (record) => `select firstonly ${record}\n            where ${record}.${field()} == _${field()};`,
    (record) => block(`if (!${record}.RecId)`, `${record}.insert();`),
    (record) => block(`while select forupdate ${record}`, `${record}.update();`),
    () => `ret = checkFailed(strFmt("@SYS${Math.floor(random() * 90_000)}", _${field()}));`,
    (record) => `ttsbegin;\n        ${record}.doUpdate();\n        ttscommit;`,
    () => block('for (i = 1; i <= conLen(values); i++)', `this.${call()}(conPeek(values, i));`),
    (record) => `next ${record};`,
  ]
  /** Made of common words, but rare as phrases. */
  const rareStatement = () => {
    // One draw decides between all three. In 10,000 methods, about one ends with `next insert();`,
    // 29 contain the `if (!ret)` block and the rest call `this.write()`.
    const chance = random()
    if (chance < 0.0001) return 'next insert();'
    return chance < 0.003 ? block('if (!ret)', 'return false;') : 'this.write();'
  }

  return repeat(count, (number) => {
    // The number keeps names unique within one call of `generateMethods`, because the words
    // contain no digits. Separate calls start again from 0.
    const name = `${call()}${number}`
    const type = table()
    // A type `BankBoxTable` gets the variable `bankBoxTable`, which all statements of the method
    // then use.
    const record = type.charAt(0).toLowerCase() + type.slice(1)
    // Gives 2 to 23 statements, which is what makes the methods differ in length.
    const body = repeat(2 + Math.floor(random() * 22), () => `        ${pick(statements)(record)}\n`)
    return `\t\t\t<Method>
\t\t\t\t<Name>${name}</Name>
\t\t\t\t<Source><![CDATA[
    /// <summary>
    /// ${comment()}.
    /// </summary>
    public boolean ${name}(${field()} _${field()})
    {
        ${type} ${record};
        boolean ret = true;

${body}        ${rareStatement()}
        return ret;
    }

]]></Source>
\t\t\t</Method>
`
  })
}

/** `<AxFormControl>` elements of about 500 bytes each. */
export function generateControls(random: Random, count: number): string {
  const pick = createPicker(random)
  return repeat(count, () => {
    // Drawn once per control, so that its name agrees with its `DataField` and `DataSource`.
    // Unlike method names, these carry no number and can repeat.
    const [table, field] = [pick(SUBJECTS) + pick(TABLE_SUFFIXES), pick(THINGS) + pick(FIELD_SUFFIXES)]
    return `<AxFormControl xmlns=""
\ti:type="AxFormStringControl">
\t<Name>${table}_${field}</Name>
\t<AutoDeclaration>Yes</AutoDeclaration>
\t<HelpText>@SYS${Math.floor(random() * 90_000)}</HelpText>
\t<Type>String</Type>
\t<FormControlExtension
\t\ti:nil="true" />
\t<DataField>${field}</DataField>
\t<DataSource>${table}</DataSource>
</AxFormControl>
`.replace(/^(?=.)/gm, '\t'.repeat(14))
  })
}

/** Picks the first items of a list far more often than the last ones. */
function createPicker(random: Random) {
  // Squaring pushes the draws to the front: half of them are below 0.5, so they land in the first
  // quarter of the list. The index stays below the length because a draw is below 1, but an empty
  // list would give undefined.
  return <T>(items: T[]) => items[Math.floor(random() ** 2 * items.length)]!
}

function repeat(count: number, generate: (number: number) => string): string {
  return Array.from({ length: count }, (_, number) => generate(number)).join('')
}
