import { spawn } from 'node:child_process';
import { once } from 'node:events';

/**
 * Figures are taken from a window that shows, as people see it. Without a display one is made up,
 * where the program for it is installed, with these options. Answers how to close it.
 */
export async function openDisplay(...options) {
  if (process.env.DISPLAY || process.env.WAYLAND_DISPLAY) return () => {};
  const display = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', '1600x1000x24', ...options], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const [number] = await Promise.race([once(display.stdout, 'data'), once(display, 'error')]).catch(
    (error) => [error],
  );
  if (number instanceof Error) {
    console.error('There is no display: measuring without a visible window.');
    return () => {};
  }
  process.env.DISPLAY = `:${String(number).trim()}`;
  return () => {
    delete process.env.DISPLAY;
    display.kill();
  };
}
