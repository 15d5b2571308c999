import { clearInterval, clearTimeout, setInterval, setTimeout } from 'node:timers';

// Those of a window are mere numbers; git and the services, which some of its tests run, need more.
Object.assign(globalThis, { clearInterval, clearTimeout, setInterval, setTimeout });
