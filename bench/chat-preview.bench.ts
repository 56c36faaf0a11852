import { proposeText } from '@tarn-forge/ai-tools'
import { writePreview } from '../host/chat/approval-preview'
import { type Measure, medianTime } from './figure'

const PATH = 'AxClass/Large.xml'
const METHODS = 1111
const methodOf = (index: number, value: number) => ({
  name: `method${index}`,
  source: `\n    public int method${index}()\n    {\n        return ${value};\n    }\n`,
})

/** From the model's fields to the approval text, for one changed line in a class of about 10,000 lines. */
export const measure: Measure = async () => {
  const methods = Array.from({ length: METHODS }, (_, index) => methodOf(index, 0))
  const current = proposeText(PATH, null, { type: 'AxClass', name: 'Large', methods })
  const fields = { methods: [methodOf(METHODS - 10, 1)] }
  const value = await medianTime(() => writePreview(current, proposeText(PATH, current, fields)))
  return [
    { name: `preview of one changed line in ${current.split('\n').length}`, value, unit: 'ms', aim: 50 },
  ]
}
