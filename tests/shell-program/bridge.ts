import { getWindowPageConnection } from '../../app/shell/page/transport';

const endpoint = getWindowPageConnection();
Object.assign(globalThis, {
  DesktopBridge: {
    ask: endpoint.request.bind(endpoint),
    tell: endpoint.message.bind(endpoint),
    listen: endpoint.subscribe.bind(endpoint),
  },
});
