import type { Page } from 'playwright-core';

/**
 * Stops the window's page from drawing, as if the computer were busy. A chat that is opened next then doesn't appear
 * until the returned function is called.
 */
export async function holdDrawing(page: Page): Promise<() => Promise<void>> {
  // Delays the messages with which React schedules rendering, so that the page doesn't re-render until the test allows
  // it.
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
