import type { NextConfig } from 'next';

const config: NextConfig = {
  // Otherwise a lockfile in a folder above would move it there.
  turbopack: { root: import.meta.dirname },
  // AGENTS.md is ours alone.
  agentRules: false,
  experimental: { agentUpgrade: false },
};

export default config;
