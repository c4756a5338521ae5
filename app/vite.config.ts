import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'
import { t } from './src/shared/texts/index.ts'

/** The one text that stands in the window before any code of the page has run. */
const openingText = {
  name: 'opening-text',
  transformIndexHtml: (html: string) => html.replace('{startup.opening}', t('startup.opening')),
}

/** The page is a folder of plain files that the window loads from this PC: it works under any address. */
export default defineConfig({
  root: `${import.meta.dirname}/src/page`,
  base: './',
  envPrefix: 'CORVESSA_WHATSAPP',
  plugins: [react(), openingText],
  build: {
    outDir: `${import.meta.dirname}/dist/page`,
    // Each file keeps its name and is written over: a program that runs meanwhile still finds all of its page.
    emptyOutDir: false,
    rolldownOptions: { output: { entryFileNames: '[name].js', assetFileNames: '[name][extname]' } },
    // The window is always as new as the program; what older browsers need would only be read and run at each start.
    target: 'esnext',
    assetsInlineLimit: 8192, // the logo comes with the page's code, not after it
    chunkSizeWarningLimit: 2000, // it comes from this PC's disk, over no network
    modulePreload: { polyfill: false },
  },
})
