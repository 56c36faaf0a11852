import type { ElementDelegate } from '@tarn-forge/metadata-index/rows'
import {
  chooseHandlerStub,
  cocWrapper,
  type ExtensionTargetKind,
  type GeneratedFile,
  generateClassExtension,
  generateEventHandler,
  generateTableExtension,
} from '@tarn-forge/scaffolding'
import { parseXpp } from '@tarn-forge/xpp-parser'
import type { ScaffoldRequest } from './channels'

/** What the index knows about the extended element. */
export interface TargetFacts {
  kind: ExtensionTargetKind
  delegates: readonly ElementDelegate[]
}

/** Generates the file for a request, or throws the reason why it can't. */
export function generateElement(request: ScaffoldRequest, { kind, delegates }: TargetFacts): GeneratedFile {
  const { targetName: targetClass, extensionName, fields = [], signature, delegate } = request
  const extension = { targetClass, targetKind: kind, extensionName }
  switch (request.kind) {
    case 'tableExtension':
      return generateTableExtension({ tableName: targetClass, extensionName, fields })
    case 'classExtension':
      return generateClassExtension(extension)
    case 'cocWrapper': {
      if (!signature) throw new Error('cocWrapper needs a method signature')
      const source = outdent(cocWrapper(signature))
      // The signature parser only splits the text; it accepts parameters and types that aren't X++.
      if (parseXpp(source).errorCount > 0) throw new Error(`not a method signature: ${signature}`)
      return generateClassExtension({ ...extension, methods: [{ source }] })
    }
    case 'eventHandler': {
      if (!delegate) throw new Error('eventHandler needs a delegate name')
      const targetKind = kind === 'table' ? 'table' : 'class'
      const stub = chooseHandlerStub({ targetClass, delegate, targetKind }, delegates)
      return generateEventHandler({ targetClass, methodSource: outdent(stub) })
    }
  }
}

/** A stub is indented from its second line on, for pasting into a class. The generators indent every line again. */
function outdent(stub: string): string {
  return stub.replaceAll('\n    ', '\n')
}
