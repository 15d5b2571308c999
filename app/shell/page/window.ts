/**
 * The first script in every document of an application window. It connects the page with the main process, and disables
 * functions of the browser that application windows don't have.
 */
import type { PageLink } from '../page-messages';
import { PageConnection } from './connection';
import { installEditMenu } from './edit-menu';
import { disableBrowserGestures } from './gestures';
import { blockInputBehindDialog } from './modal-input-blocking';
import { blockAndReportNavigation } from './navigation-guard';
import { forwardShortcutsToMainProcess } from './shortcuts';
import type { MainProcessConnection } from './transport';
import { reportWindowChangesToMainProcess, setWindowIcon } from './window-state';

declare const shellLink: PageLink<MainProcessConnection>;
/** A function of Chromium's console. The main process receives the value in a `Runtime.inspectRequested` event. */
declare function inspect(value: unknown): void;

const connection = new PageConnection(shellLink);
inspect(connection.receive);
shellLink.provide(connection);
// Must be called first, so that it can block events before the other listeners receive them.
blockInputBehindDialog(connection);
blockAndReportNavigation(connection);
forwardShortcutsToMainProcess(connection, shellLink.road);
disableBrowserGestures();
installEditMenu(() => connection.notify({ name: 'paste' }));
reportWindowChangesToMainProcess(connection);
if (shellLink.icon) setWindowIcon(shellLink.icon);
