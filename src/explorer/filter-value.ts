/** A value as the filter language of the metadata search takes it: blanks and commas end one without quotes. */
export const filterValue = (value: string) => (/[\s,]/.test(value) ? `"${value}"` : value)
