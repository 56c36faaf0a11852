/** The log channel that holds the outcomes of deploys and the notable lines of the cloud tools. */
export const UDE_DEPLOY_CHANNEL = 'ude-deploy'
