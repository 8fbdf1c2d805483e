/*
 * Shows what went wrong with a node's last generation and lets the user copy or dismiss it. The
 * message and the details are read from the node's fields in the store, so the report appears and
 * goes with them. Copying reads the node again at the click and gives a short description or, in
 * developer mode, a fuller report.
 */
import { Check, Copy, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { joinSentences } from '../../../shared/failure-text.ts';
import { textOf } from '../../../shared/fields.ts';
import { formatGenerationErrorContext } from '../../../shared/generation-error.ts';
import { findCatalogModel, getNodeModelId } from '../../../shared/models/model-settings.ts';
import { canvas, useNodeField } from '../../document/store.ts';
import { copyTextToClipboard } from '../../ui/copy-text-to-clipboard.ts';
import { isDeveloperModeEnabled } from '../../ui/developer-mode.ts';
import { PromptInputButton } from '../../ui/prompt-input/prompt-input.tsx';
import { dismissError } from '../actions/dismiss-error.ts';
import styles from './controls.module.css';
import { describeError, writeErrorReport } from './error-report.ts';

/** The details of the last error, with buttons to copy and to dismiss them. */
export function ErrorReport({ id }: { id: string }) {
  const message = useNodeField(id, 'errorMessage');
  const details = useNodeField(id, 'generationErrorDetails');
  // The message alone decides: details without one show nothing.
  if (!message) return null;
  const { providerId, modelId, statusCode, code, providerMessage, action } = details ?? {};
  // Read without subscribing, as it only supplies a model id when the details have none.
  const node = canvas.getNode(id);
  // The details hold loosely typed values, so each is converted: a statusCode of "429" becomes
  // 429, while a missing one gives NaN and, like 0, ends up undefined.
  const context = formatGenerationErrorContext({
    providerId,
    modelName: findCatalogModel(String(modelId ?? (node && getNodeModelId(node))))?.name,
    statusCode: Number(statusCode) || undefined,
    code: code ? String(code) : undefined,
  });
  const advice = textOf(action);
  // The provider's own words come first and the advice follows; without them the advice stands
  // alone.
  const explanation = providerMessage
    ? joinSentences(`Provider: ${providerMessage}`, advice)
    : advice;
  return (
    <div className={styles.error} data-testid="node-error-report">
      <p>
        <strong>{message}</strong>
        {context && <span>{context}</span>}
        {explanation && <small>{explanation}</small>}
      </p>
      <CopyError id={id} />
      <PromptInputButton
        title="Dismiss error"
        data-testid="node-error-dismiss"
        onClick={() => dismissError(id)}
      >
        <X size={14} />
      </PromptInputButton>
    </div>
  );
}

function CopyError({ id }: { id: string }) {
  const [isCopied, setCopied] = useState(false);
  // The tick stays for 1200 ms. A further click in that time doesn't change the state, so it
  // doesn't extend it. The cleanup stops the timer when the report goes away earlier.
  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setCopied(false), 1200);
    return () => clearTimeout(timer);
  }, [isCopied]);

  const copy = async () => {
    // Fetched at the click, so the text matches the node as it is then; a node that has been
    // deleted since is passed over.
    const node = canvas.getNode(id);
    if (!node) return;
    const text = isDeveloperModeEnabled()
      ? writeErrorReport(node, canvas.getNodeIndex(), {
          runtime: window.morlavex ? 'desktop' : 'browser',
          now: new Date(),
        })
      : describeError(node);
    try {
      await copyTextToClipboard(text);
      // Set only once the text has been copied. After a failure the button keeps its copy icon and
      // the error goes to the console.
      setCopied(true);
    } catch (error) {
      console.error('Failed to copy generation error:', error);
    }
  };
  const title = isDeveloperModeEnabled() ? 'Copy error report' : 'Copy error';
  const Icon = isCopied ? Check : Copy;
  return (
    <PromptInputButton
      title={isCopied ? 'Copied' : title}
      data-testid="node-error-copy"
      onClick={copy}
    >
      <Icon size={14} />
    </PromptInputButton>
  );
}
