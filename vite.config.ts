import { defineConfig } from 'vite'

export default defineConfig({
  root: 'src',
  // Relative addresses: the same build is served by the host and opened from any folder.
  base: './',
  build: {
    outDir: '../dist/app/page',
    emptyOutDir: true,
    target: 'chrome120',
    // A font or picture inside a script or style sheet would need `data:` in the page's security policy.
    assetsInlineLimit: 0,
    chunkSizeWarningLimit: 6000,
  },
  worker: { format: 'es' },
})
