import { clearInterval, clearTimeout, setInterval, setTimeout } from 'node:timers';

// In a test window, timers are mere numbers. Git and the services, which some of these tests run, need those of
// Node.js.
Object.assign(globalThis, { clearInterval, clearTimeout, setInterval, setTimeout });
