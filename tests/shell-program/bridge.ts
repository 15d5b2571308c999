/*
 * Gives the page a global `DesktopBridge`, whose functions stay bound to the main process
 * connection.
 */
import { getMainProcessConnection } from '../../app/shell/page/transport';

const endpoint = getMainProcessConnection();
Object.assign(globalThis, {
  DesktopBridge: {
    ask: endpoint.request.bind(endpoint),
    tell: endpoint.message.bind(endpoint),
    listen: endpoint.subscribe.bind(endpoint),
  },
});
