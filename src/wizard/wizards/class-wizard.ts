/*
 * Defines the wizard that gathers a class name, flavor, optional attribute and starter methods,
 * then turns them into class parameters. The steps share one mutable context: makeContext seeds it
 * from the prefill, the fields write into it, validators read it, and buildParams picks out the
 * values to hand on. Methods are kept as raw source text, so a method's name exists only as what
 * findMethodName can read from that text.
 */
import { CLASS_FLAVORS } from '@tarn-forge/scaffolding/builders/class-builder'
import { findMethodName } from '@tarn-forge/scaffolding/signature'
import { basicsContext, basicsStep } from '../kit/basics-step'
import { createDuplicateCheck, errorIf } from '../kit/validation'
import {
  type BasicsContext,
  prefillParam,
  unlessBlank,
  type WizardDefinition,
} from '../kit/wizard-definition'
import {
  bind,
  rowTableEditor,
  selectField,
  textAreaControl,
  textField,
  trimmed,
  wizardNote,
} from '../kit/wizard-fields'

interface ClassContext extends BasicsContext {
  flavor: string
  attribute: string
  methods: { source: string }[]
}

/**
 * The s flag lets the arguments span several lines, and the greedy middle accepts nested
 * parentheses, as in Foo(classStr(Bar)). Both ends are anchored, so "Foo" without parentheses and
 * "Foo(x) y" with trailing text fail.
 */
const ATTRIBUTE = /^[A-Za-z]\w*\s*\(.*\)$/s

export const classWizard: WizardDefinition<ClassContext> = {
  makeContext: (prefill) => ({
    ...basicsContext(prefill),
    flavor: prefillParam(prefill, 'flavor') ?? 'plain',
    attribute: '',
    methods: [],
  }),
  steps: [
    basicsStep('Class', 'AxClass'),
    {
      id: 'flavor',
      title: 'Flavor',
      // The attribute binding is wrapped in trimmed because the anchored ATTRIBUTE test would
      // reject a leading or trailing blank.
      render: (container, context) =>
        container.append(
          selectField(bind(context, 'flavor'), 'Class flavor', CLASS_FLAVORS),
          wizardNote(
            'runnable adds a static void main(Args) entry point; abstract/final become the declaration modifier.',
          ),
          textField(
            trimmed(bind(context, 'attribute')),
            'Attribute (optional)',
            'SysOperationContractProcessingAttribute(classStr(MyContract))',
          ),
        ),
      validate: ({ flavor, attribute }) => [
        ...errorIf(!CLASS_FLAVORS.some((choice) => choice === flavor), 'flavor', 'Pick a class flavor.'),
        ...errorIf(
          attribute !== '' && !ATTRIBUTE.test(attribute),
          'attribute',
          'Attribute must look like AttributeName(arguments).',
        ),
      ],
    },
    {
      id: 'methods',
      title: 'Methods',
      render: (container, { methods }) =>
        container.append(
          wizardNote('Optional starter methods — full signature + body each. Leave empty for a bare class.'),
          rowTableEditor({
            listId: 'methods',
            rows: methods,
            addLabel: '+ Add method',
            // Builds a new object per call, so two added rows don't share one source string.
            newRow: () => ({ source: '' }),
            renderRow: (cell) => [
              textAreaControl(cell('source'), 'public void run()\n{\n    info("hi");\n}'),
            ],
          }),
        ),
      validate: validateMethods,
    },
  ],
  buildParams: ({ name, flavor, attribute, methods }) => ({
    name,
    flavor,
    attribute: unlessBlank(attribute),
    methods,
  }),
}

/**
 * Has to stay a hoisted function declaration: classWizard reads it while the module loads, before
 * this point is reached.
 */
function validateMethods({ methods }: ClassContext) {
  const isDuplicate = createDuplicateCheck()
  return methods.flatMap(({ source }, index) => {
    // The prefix repeats the listId of the row table, so the two must change together.
    const fieldId = `methods.${index}.source`
    const name = findMethodName(source)
    if (name) return errorIf(isDuplicate(name), fieldId, `Duplicate method name "${name}".`)
    // A row without a readable name gets one of two messages. With index 2, "  " reports "Method
    // #3 is empty", while "int x;" would be reported as lacking a signature if findMethodName
    // finds nothing in it.
    const problem = source.trim()
      ? 'has no recognizable signature (name(args))'
      : 'is empty — fill it or remove the row'
    return errorIf(true, fieldId, `Method #${index + 1} ${problem}.`)
  })
}
