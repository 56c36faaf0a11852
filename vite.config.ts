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
  plugins: [
    {
      name: 'paint-after-start',
      // A window is shown at its page's first paint, which has to wait until the script has built the workbench. Vite
      // would remove the attribute from the page.
      transformIndexHtml: {
        order: 'post',
        handler: (html) => html.replaceAll('<script type="module"', '$& blocking="render"'),
      },
    },
  ],
})
