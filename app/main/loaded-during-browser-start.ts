/**
 * The modules that are loaded while the browser starts. The build bundles them into one file, because each file takes
 * time to load.
 */
export { createChromiumShell } from '../shell/chromium/create-chromium-shell';
export { runApplication } from './run-application';
