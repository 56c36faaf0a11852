/** The `unavailableReason` in the response to a build that was requested while another one runs. */
export const BUILD_ALREADY_RUNNING = 'a build is already running'
