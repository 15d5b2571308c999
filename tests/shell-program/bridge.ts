import { connectToMainProcess } from '../../app/shell/page/transport';

const endpoint = connectToMainProcess();
Object.assign(globalThis, {
  DesktopBridge: {
    ask: endpoint.request.bind(endpoint),
    tell: endpoint.message.bind(endpoint),
    listen: endpoint.subscribe.bind(endpoint),
  },
});
