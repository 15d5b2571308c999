import type { Page } from 'playwright-core';

/**
 * Keeps the window's page from drawing a chat that is opened next, as on a busy computer. Returns a
 * function that lets the page continue.
 */
export async function holdDrawing(page: Page): Promise<() => Promise<void>> {
  // React schedules low-priority work by sending messages to itself. These messages are held back.
  await page.evaluate(`
    const { postMessage } = MessagePort.prototype;
    const held = [];
    MessagePort.prototype.postMessage = function (...message) { held.push([this, message]); };
    globalThis.continueDrawing = () => {
      MessagePort.prototype.postMessage = postMessage;
      for (const [port, message] of held) port.postMessage(...message);
    };
  `);
  return () => page.evaluate('continueDrawing()');
}
