import { spawn } from 'node:child_process';
import { once } from 'node:events';

/**
 * Starts a virtual display with these options if there is no display and `Xvfb` is installed. Benchmarks need a
 * display, because they measure a visible window. Returns a function that closes the virtual display.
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
