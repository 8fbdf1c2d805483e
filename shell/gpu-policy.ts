/*
 * Decides from the environment and the platform how Chromium uses the GPU, then applies that to
 * the application. Choosing has no side effects, so it can be tested without Electron.
 */
import type { App } from 'electron';

export const GPU_RASTER_SWITCHES = [
  'enable-gpu-rasterization',
  'enable-zero-copy',
  'ignore-gpu-blocklist',
];

interface GpuPolicy {
  hardwareAcceleration: boolean;
  switches: string[];
  windowsGpuPreference?: string;
}

export function resolveGpuCompositorPolicy(
  env: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
): GpuPolicy {
  // This comes first so that it overrides the GPU preference on every platform.
  if (env.MORLAVEX_DISABLE_GPU === '1') return { hardwareAcceleration: false, switches: [] };
  // The policy holds the exported array itself, not a copy, so changing it would change later
  // policies.
  if (platform !== 'win32') return { hardwareAcceleration: true, switches: GPU_RASTER_SWITCHES };
  const windowsGpuPreference =
    env.MORLAVEX_USE_DISCRETE_GPU === '1' ? 'force_high_performance_gpu' : 'force_low_power_gpu';
  return {
    hardwareAcceleration: true,
    switches: [...GPU_RASTER_SWITCHES, windowsGpuPreference],
    windowsGpuPreference,
  };
}

/** Must run before the application's "ready" event: later it has no effect. */
export function applyGpuCompositorPolicy(
  app: Pick<App, 'disableHardwareAcceleration' | 'commandLine'>,
  env?: NodeJS.ProcessEnv,
  platform?: NodeJS.Platform,
): GpuPolicy {
  // Arguments left out arrive as undefined, which makes the defaults of the current process apply.
  const policy = resolveGpuCompositorPolicy(env, platform);
  if (!policy.hardwareAcceleration) app.disableHardwareAcceleration();
  for (const name of policy.switches) app.commandLine.appendSwitch(name);
  return policy;
}
