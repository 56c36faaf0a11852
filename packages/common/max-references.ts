/** The language server stops searching for references at this number; the page tells the user when it did. */
export const MAX_REFERENCES = 200
