/** Logs how long after its start the process reached a stage, when the start-up trace is on. */
export function traceStartup(stage: string) {
  if (!isStartupTraced()) return;
  console.log('[Startup]', JSON.stringify({ stage, ms: Math.round(process.uptime() * 1000) }));
}

export const isStartupTraced = () => process.env.MORLAVEX_STARTUP_TRACE === '1';
