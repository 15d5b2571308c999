/*
 * Connects the text store to the application: the renderer reads, changes and saves texts through
 * channels, and hears when saving fails or recovers.
 */
import { join } from 'node:path';
import { keptTextChannels } from '../../shared/channels/kept-texts';
import type { Service } from '../start/service';
import { sendToRenderer } from '../window/send-to-renderer';
import { KeptTextStore } from './kept-text-store';

export const keptTexts: Service<KeptTextStore> = {
  create({ shell, mainWindow, userDataPath }) {
    const store = new KeptTextStore(join(userDataPath, 'kept-texts'), (isSaved) =>
      sendToRenderer(mainWindow.current(), keptTextChannels.onSavingChanged, isSaved),
    );
    shell.channels.handle(keptTextChannels.read, (_sender, accountId) => store.read(accountId));
    shell.channels.handle(keptTextChannels.keep, (_sender, ...kept) => store.keep(...kept));
    shell.channels.handle(keptTextChannels.save, (_sender, accountId) => store.save(accountId));
    return store;
  },
  // Writes changes that are still waiting for their timer.
  close: (store) => store.close(),
};
