import { clearInterval, clearTimeout, setInterval, setTimeout } from 'node:timers';

// The simulated browser's timer functions return numbers. Git and the services, which some of these tests run, need the
// timer objects of Node.js.
Object.assign(globalThis, { clearInterval, clearTimeout, setInterval, setTimeout });
