/** Quotes a metadata search filter value if it contains whitespace or a comma, which would otherwise end it. */
export const filterValue = (value: string) => (/[\s,]/.test(value) ? `"${value}"` : value)
