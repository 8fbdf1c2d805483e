/*
 * Mounts a working message form on the document's body. `showComposer` renders `Composer`, which
 * keeps the typed text, the last sent text and the remaining attachments in its own state. A
 * submit copies the message into the output element, so what `onSubmit` received can be read on
 * the page.
 */
import { useState } from 'react';
import { createRoot } from 'react-dom/client';
import type { AttachmentData } from './attachment.ts';
import {
  AttachmentItem,
  AttachmentPreview,
  AttachmentRemoveButton,
  Attachments,
} from './attachments.tsx';
import {
  PromptInput,
  PromptInputBody,
  PromptInputButton,
  PromptInputFooter,
  PromptInputHeader,
  PromptInputSubmit,
  PromptInputTextarea,
  PromptInputTools,
} from './prompt-input.tsx';

/** A page with a whole message form, for developers and tests. The application doesn't use it. */
function Composer({ attachments }: { attachments: readonly AttachmentData[] }) {
  const [text, setText] = useState('');
  // Stays undefined until the first submit, after which the send button keeps the status
  // `submitted`. An empty message counts as sent too, since the check is against undefined.
  const [sent, setSent] = useState<string>();
  // The prop only fills the first state, so a later change to it has no effect. The item at index
  // 0 gets no `onRemove`: of three attachments, the second and third can go and the first stays.
  const [shown, setShown] = useState(attachments);
  return (
    <PromptInput onSubmit={(message) => setSent(message.text)} style={{ width: 420, margin: 40 }}>
      <PromptInputHeader>
        <Attachments>
          {shown.map((data, index) => (
            <AttachmentItem
              key={data.id}
              data={data}
              onRemove={
                index === 0 ? undefined : () => setShown(shown.filter((one) => one !== data))
              }
            >
              <AttachmentPreview />
              {data.name}
              <AttachmentRemoveButton />
            </AttachmentItem>
          ))}
        </Attachments>
      </PromptInputHeader>
      <PromptInputBody>
        <PromptInputTextarea
          placeholder="Write a message"
          value={text}
          onChange={(event) => setText(event.target.value)}
        />
      </PromptInputBody>
      <PromptInputFooter>
        <PromptInputTools>
          <PromptInputButton aria-pressed="true">Tool</PromptInputButton>
        </PromptInputTools>
        <output>{sent}</output>
        <PromptInputSubmit status={sent === undefined ? 'ready' : 'submitted'} />
      </PromptInputFooter>
    </PromptInput>
  );
}

/**
 * React takes over the whole body and clears what was in it.
 */
export function showComposer(attachments: readonly AttachmentData[]) {
  createRoot(document.body).render(<Composer attachments={attachments} />);
}
