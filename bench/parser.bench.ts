/*
 * Measures how fast parseXpp gets through generated classes and sets that against acorn on
 * JavaScript of about the same length. For each size the X++ text is built first, because its
 * length decides how much JavaScript is generated. Both texts are then parsed equally often per
 * sample, and the medians become MB/s. The large class also yields a plain parse time.
 */
import { parseXpp } from '@tarn-forge/xpp-parser'
import * as acorn from 'acorn'
import { type Figure, type Measure, medianTime } from './figure'

/** Compares the X++ parser with a well-known JavaScript parser on the same number of bytes. */
export const measure: Measure = async () => {
  const figures: Figure[] = []
  for (const [name, lines] of [
    ['a class of 10,000 lines', 10_000],
    ['a method of 30 lines', 30],
  ] as const) {
    const xpp = xppClass(lines)
    const javascript = javascriptClass(xpp.length)
    // Repeats short texts so that a sample covers about 10,000 lines: one run for the large class,
    // ceil(10,000 / 30) = 334 runs for the method.
    const runs = Math.ceil(10_000 / lines)
    const ours = await medianTime(() => repeat(runs, () => parseXpp(xpp).lines.lineCount), 15)
    const theirs = await medianTime(
      () => repeat(runs, () => acorn.parse(javascript, { ecmaVersion: 2022, locations: true, onToken: [] })),
      15,
    )
    figures.push({
      name: `parse ${name}`,
      value: rate(xpp.length * runs, ours),
      unit: 'MB/s',
      baseline: { name: 'acorn with locations and tokens', value: rate(javascript.length * runs, theirs) },
      aim: 1,
    })
    // With 10,000 lines there is one run per sample, so the median is the time of a single parse.
    if (lines === 10_000) figures.push({ name: `time for ${name}`, value: ours, unit: 'ms', aim: 50 })
  }
  return figures
}

function repeat(times: number, work: () => unknown): void {
  for (let run = 0; run < times; run++) work()
}

/**
 * Bytes per millisecond divided by 1,000 are megabytes per second: 400,000 bytes in 10 ms give 40.
 * The generated texts are ASCII, so their string length is their number of bytes.
 */
function rate(bytes: number, milliseconds: number): number {
  return bytes / 1000 / milliseconds
}

function xppClass(lines: number): string {
  let text = 'public class DemoPricing extends DemoBase\n{\n    DemoVehicleTable vehicle;\n'
  // The limit keeps split from building more pieces than the comparison needs. For 30 lines, the
  // opening gives 4 pieces and one method adds 27 line breaks, so the loop ends after a single
  // method.
  for (let method = 0; text.split('\n', lines).length < lines; method++) text += xppMethod(method)
  return `${text}}\n`
}

function javascriptClass(length: number): string {
  let text = 'class DemoPricing extends DemoBase\n{\n    vehicle;\n'
  for (let method = 0; text.length < length - 600; method++) text += javascriptMethod(method)
  text += '}\n'
  // Fills the rest with a line comment, whose marker and space take 3 characters. If fewer than 3
  // are left the filler is empty and the text comes out longer, which is why the caller divides by
  // the real length.
  return `${text}// ${'x'.repeat(Math.max(0, length - text.length - 3))}`
}

// The same method in both languages, as far as they allow.
const xppMethod = (number: number) => `
    /// <summary>
    /// Prices the vehicles of a group.
    /// </summary>
    public Amount priceGroup${number}(DemoGroupId _groupId, Qty _qty = 1)
    {
        DemoRentalTrans rental;
        Amount          total = 0;
        int             counter;

        while select rental
            where rental.GroupId == _groupId && rental.Qty > ${number}
        {
            total += rental.Qty * this.rateOf(rental.VehicleId, _qty) / 100;
            counter++;
        }
        if (counter > 10 || !this.isValid(_groupId))
        {
            info(strFmt("@DemoFleet:Priced", counter, total));
            return this.discount(total, [1, 2, ${number}]);
        }
        else if (total == 0)
        {
            throw error(Error::wrongUseOfFunction(funcName()));
        }
        return vehicle.Rate ? total : total - 1;
    }
`

/**
 * Acorn only parses this text, so names that are declared nowhere do no harm. The select statement
 * becomes a call that takes the condition as its argument.
 */
const javascriptMethod = (number: number) => `
    /// <summary>
    /// Prices the vehicles of a group.
    /// </summary>
    priceGroup${number}(groupIdOfVehicles, quantity = 1)
    {
        const rental = new DemoRentalTrans();
        let   total = 0;
        let   counter = 0;

        while (rental.next(
            rental.GroupId == groupIdOfVehicles && rental.Qty > ${number}))
        {
            total += rental.Qty * this.rateOf(rental.VehicleId, quantity) / 100;
            counter++;
        }
        if (counter > 10 || !this.isValid(groupIdOfVehicles))
        {
            info(strFmt("@DemoFleet:Priced", counter, total));
            return this.discount(total, [1, 2, ${number}]);
        }
        else if (total == 0)
        {
            throw error(Error.wrongUseOfFunction(funcName()));
        }
        return vehicle.Rate ? total : total - 1;
    }
`
