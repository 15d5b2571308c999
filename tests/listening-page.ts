import type { Page } from 'playwright-core';

/** Once a page without a chat hears what its user is told: earlier news pass it by. */
export const isListening = (page: Page): Promise<void> =>
  new Promise((resolve) => {
    page.on('websocket', (socket) => {
      socket.on('framereceived', ({ payload }) => {
        if (String(payload).includes('"subscribe":')) resolve();
      });
    });
  });
