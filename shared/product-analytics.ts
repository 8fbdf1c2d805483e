/**
 * The events that the application sends to the analytics service. Without a token nothing is sent.
 * The functions never throw and never log, and callers needn't await them.
 */
export {
  observeAgentGeneration,
  observeAgentSpan,
  observeAgentTrace,
  trackAgentFeedback,
} from './analytics/agent-events.ts';
export { captureAiEvent, capturePosthogEvent, utcNow } from './analytics/capture.ts';
export { classifyGenerationError } from './analytics/classify-error.ts';
export {
  identifyProductUser,
  trackAgentRun,
  trackGeneration,
  trackNodeCreated,
  trackOnboarding,
  trackProductEvent,
} from './analytics/product-events.ts';
export { redactSensitiveText } from './analytics/redact.ts';
export { sanitizeAiContent, sanitizeProperties } from './analytics/sanitize.ts';
export { configureAnalytics, posthogHost, posthogKey } from './analytics/settings.ts';
export { allowlistedGatewayMetadata } from './gateway-metadata.ts';
export { uuidv7 } from './uuidv7.ts';
