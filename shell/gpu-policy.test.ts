/*
 * Checks the switches chosen for each platform and environment, and that hardware acceleration is
 * on exactly when there are switches.
 */
import { expect, test } from 'vitest';
import { GPU_RASTER_SWITCHES, resolveGpuCompositorPolicy } from './gpu-policy.ts';

const discrete = { MORLAVEX_USE_DISCRETE_GPU: '1' };
/**
 * It keeps the wish for the discrete GPU as well, so the last row proves that disabling wins.
 */
const disabled = { ...discrete, MORLAVEX_DISABLE_GPU: '1' };

test.each([
  { platform: 'linux', env: {}, switches: GPU_RASTER_SWITCHES },
  { platform: 'darwin', env: discrete, switches: GPU_RASTER_SWITCHES },
  { platform: 'win32', env: {}, switches: [...GPU_RASTER_SWITCHES, 'force_low_power_gpu'] },
  {
    platform: 'win32',
    env: discrete,
    switches: [...GPU_RASTER_SWITCHES, 'force_high_performance_gpu'],
  },
  { platform: 'win32', env: disabled, switches: [] },
] as const)('$platform with $env', ({ platform, env, switches }) => {
  const policy = resolveGpuCompositorPolicy(env, platform);
  expect(policy.switches).toEqual(switches);
  expect(policy.hardwareAcceleration).toBe(switches.length > 0);
});
