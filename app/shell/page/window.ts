/**
 * The first script in every document of an application window. It connects the page with the main process,
 * and disables what browsers do and application windows don't.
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
/**
 * Passes a value to the main process. The browser provides this function for its console, and the page's own
 * scripts can't use it.
 */
declare function inspect(value: unknown): void;

const connection = new PageConnection(shellLink);
inspect(connection.receive);
shellLink.provide(connection);
// This has to be first, so that it can block events before the other listeners receive them.
yieldToDialog(connection);
guardLinks(connection);
guardShortcuts(connection, shellLink.road);
guardGestures();
offerEditMenu(() => connection.notify({ name: 'paste' }));
reportWindow(connection);
if (shellLink.icon) showIcon(shellLink.icon);
