/** Says that the resolved project `path` lacks elements which one side of the merge has added. */
export const lossText = (path: string, elements: string[]) =>
  `'${path}' lacks ${elements.join(', ')}, which one side has added`
