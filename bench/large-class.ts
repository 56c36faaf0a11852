import { readFileSync } from 'node:fs'

const TEXT_LENGTH = 1_000_000

/** Returns an element file of 1 MB, or of this length: the sample service with its methods repeated. */
export function largeClass(name: string, textLength = TEXT_LENGTH): string {
  const text = readFileSync('samples/DemoFleet/DemoFleet/AxClass/DemoRentalService.xml', 'utf8')
  const [head, methods, tail] = text
    .replaceAll('DemoRentalService', name)
    .split(/(?<=<Methods>)|(?=<\/Methods>)/)
  return head + methods!.repeat(Math.ceil(textLength / methods!.length)) + tail
}
