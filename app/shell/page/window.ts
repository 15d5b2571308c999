/**
 * The first script of every document in an application window: it connects the page with the main
 * process, and makes a browser's page behave like an application's.
 */
import type { PageLink } from '../page-frames';
import { PageConnection } from './connection';
import { yieldToDialog } from './dialog-in-front';
import { offerEditMenu } from './edit-menu';
import { guardGestures } from './gestures';
import { guardLinks } from './links';
import { guardShortcuts } from './shortcuts';
import type { PageEndpoint } from './transport';
import { reportWindow, showIcon } from './window-state';

declare const shellLink: PageLink<PageEndpoint>;
/** Of the debugging console: hands a value to the main process and to nobody else. */
declare function inspect(value: unknown): void;

const connection = new PageConnection(shellLink);
inspect(connection.receive);
shellLink.provide(connection);
// Before all that listens to the same acts.
yieldToDialog(connection);
guardLinks(connection);
guardShortcuts(connection, shellLink.road);
guardGestures();
offerEditMenu(() => connection.notify({ name: 'paste' }));
reportWindow(connection);
if (shellLink.icon) showIcon(shellLink.icon);
