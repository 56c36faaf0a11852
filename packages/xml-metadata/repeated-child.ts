import { canHaveChild } from './child-order'
import { describePosition, type ElementSpan, groupByTag, scanDocument } from './scan-xml'

export interface RepeatedChild {
  parent: string
  child: string
  /** The line and column of the second one. */
  place: string
}

/** Finds a child that its parent can have only once, such as the name of a field. Throws an `XmlError`. */
export function findRepeatedChild(text: string): RepeatedChild | undefined {
  const waiting = scanDocument(text)
  for (let parent = waiting.pop(); parent; parent = waiting.pop()) {
    const repeated = isList(parent) ? undefined : repeatedIn(parent)
    if (repeated)
      return { parent: parent.tag, child: repeated.tag, place: describePosition(text, repeated.start) }
    waiting.push(...parent.children.toReversed())
  }
  return undefined
}

function repeatedIn({ tag, children }: ElementSpan): ElementSpan | undefined {
  for (const [child, [, second]] of groupByTag(children))
    if (second && canHaveChild(tag, child)) return second
  return undefined
}

/** Such as "Fields". */
const isList = ({ tag }: ElementSpan) => tag.endsWith('s') && !tag.startsWith('Ax')
