import type { Service } from '../start/service';
import { setupApplicationIpc } from './application-channels';

export const applicationRequests: Service<void> = {
  create: ({ shell, mainWindow, restart }) =>
    setupApplicationIpc(shell, mainWindow.current, restart),
};
