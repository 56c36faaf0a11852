/** An element type as it is shown to the user: "AxTableExtension" becomes "TableExtension". */
export const plainType = (axType: string): string => axType.replace(/^Ax/, '')
