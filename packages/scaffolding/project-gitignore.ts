/** The `.gitignore` of a new project folder or repository. */
export const PROJECT_GITIGNORE_TEXT = `# D365 F&O build artifacts
bin/
node_modules/
*.user

# Tarnforge local state
.tarnforge/project.json
`
