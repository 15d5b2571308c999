/*
 * Lets the renderer read, keep and save texts through a store in the `kept-texts` folder of the
 * user data, and tells the window when the store's saving state changes.
 */
import { join } from 'node:path';
import { keptTextChannels } from '../../shared/channels/kept-texts';
import { KeptTextStore } from '../kept-texts/kept-text-store';
import { sendToRenderer } from '../window/send-to-renderer';
import type { Service } from './service';

export const keptTexts: Service<KeptTextStore> = {
  create({ shell, mainWindow, userDataPath }) {
    const store = new KeptTextStore(join(userDataPath, 'kept-texts'), (isSaved) =>
      sendToRenderer(mainWindow.current(), keptTextChannels.onSavingChanged, isSaved),
    );
    shell.channels.handle(keptTextChannels.read, (_sender, accountId) => store.read(accountId));
    // Passes on all arguments after the sender, so the channel's arguments must match the
    // parameters of `store.keep`.
    shell.channels.handle(keptTextChannels.keep, (_sender, ...changes) => store.keep(...changes));
    shell.channels.handle(keptTextChannels.save, (_sender, accountId) => store.save(accountId));
    return store;
  },
  close: (store) => store.close(),
};
