import type { NextConfig } from 'next';

const config: NextConfig = {
  // Otherwise a lockfile in a folder above would move it there.
  turbopack: { root: import.meta.dirname },
};

export default config;
