/** What is read while the browser starts: in one piece, since each file takes its time. */
export { createChromiumShell } from '../shell/chromium/create-chromium-shell';
export { runApplication } from './run-application';
