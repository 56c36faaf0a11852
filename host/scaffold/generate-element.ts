import type { IndexElementRow } from '@tarn-forge/metadata-index/rows'
import { parseParameters } from '@tarn-forge/metadata-index/xpp-header'
import {
  chooseHandlerStub,
  cocWrapper,
  extensionTargetKind,
  type GeneratedFile,
  generateClassExtension,
  generateEventHandler,
  generateTableExtension,
} from '@tarn-forge/scaffolding'
import { parseXpp } from '@tarn-forge/xpp-parser'
import type { ScaffoldRequest } from './channels'
import {
  checkEvent,
  checkTargetClass,
  checkWrappable,
  describeForHandler,
  isDelegate,
  isVisible,
} from './check-target'
import type { TargetCode } from './extension-target'

/** What the index knows about the extended element. */
export interface TargetFacts {
  element: IndexElementRow
  /** Missing if the request doesn't depend on it. */
  code?: TargetCode
}

/** Generates the file for a request, or throws the reason why it can't. An unknown target is taken as requested. */
export function generateElement(request: ScaffoldRequest, target?: TargetFacts | null): GeneratedFile {
  const { kind, extensionName, fields = [], signature, delegate } = request
  const { element, code } = target ?? {}
  const targetClass = element?.name ?? request.targetName
  const targetKind = (element && extensionTargetKind(element.type)) ?? request.targetKind ?? 'class'
  if (code && !isVisible(code)) throw new Error(`"${targetClass}" is internal to its package`)
  if (code && kind !== 'eventHandler') checkTargetClass(targetClass, code)

  const extension = { targetClass, targetKind, extensionName }
  switch (kind) {
    case 'tableExtension':
      return generateTableExtension({ tableName: targetClass, extensionName, fields })
    case 'classExtension':
      return generateClassExtension(extension)
    case 'cocWrapper': {
      if (!signature) throw new Error('cocWrapper needs a method signature')
      // The signature parser only splits the text; it accepts parameters and types that aren't X++.
      if (parseXpp(cocWrapper(signature)).errorCount > 0)
        throw new Error(`not a method signature: ${signature}`)
      const declared = code ? checkWrappable(targetClass, targetKind, signature, code) : signature
      const source = outdent(cocWrapper(declared))
      return generateClassExtension({ ...extension, methods: [{ source }] })
    }
    case 'eventHandler': {
      if (!delegate) throw new Error('eventHandler needs a delegate name')
      if (code) checkEvent(targetClass, targetKind, delegate, code)
      const methods = code?.methods.map(describeForHandler)
      const stub = chooseHandlerStub({ targetClass, delegate, targetKind, methods }, delegatesOf(code))
      return generateEventHandler({ targetClass, className: extensionName, methodSource: outdent(stub) })
    }
  }
}

function delegatesOf(code: TargetCode | undefined) {
  return (code?.methods ?? []).filter(isDelegate).map(({ name, declaredBy, modifiers, signature }) => ({
    name,
    declaredBy,
    isStatic: modifiers.includes('static'),
    params: parseParameters(signature ?? ''),
  }))
}

/** A stub is indented from its second line on, for pasting into a class. The generators indent every line again. */
function outdent(stub: string): string {
  return stub.replaceAll('\n    ', '\n')
}
