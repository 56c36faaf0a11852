/**
 * The language server lists no more references than this, except for those in the user's own models. The page tells the
 * user that there may be others.
 */
export const MAX_REFERENCES = 200
