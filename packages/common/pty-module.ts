/** The optional native module behind the terminal. The page recognises its absence by this name in a reason. */
export const PTY_MODULE = 'node-pty'
