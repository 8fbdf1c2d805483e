/*
 * Lets the person choose the model that the agent runs on, and keeps that choice within what the
 * session offers. The options follow from the session's entitlement, while the choice itself lives
 * in the assistant's store. A click and the automatic correction both go through the same
 * function, so either one is remembered.
 */
import { Check, ChevronDown } from 'lucide-react';
import { useEffect } from 'react';
import { useStore } from 'zustand';
import { session } from '../../session/index.ts';
import { MenuButton, MenuItem } from '../../ui/menu-button.tsx';
import {
  agentModelLabel,
  isFreeModel,
  listAgentModels,
  rememberAgentModel,
} from '../agent-models.ts';
import { assistant } from '../assistant.ts';
import styles from './composer.module.css';
import { useConversation } from './use-conversation.ts';

export function AgentModelMenu({ disabled }: { disabled: boolean }) {
  const modelName = useConversation((state) => state.modelName);
  // Stays undefined until the session is confirmed, so an unconfirmed entitlement doesn't shape
  // the list.
  const managedModels = useStore(session.store, ({ isConfirmed, entitlement }) =>
    isConfirmed ? entitlement.managedModels : undefined,
  );
  const options = listAgentModels(managedModels);
  const first = options[0]?.id;
  const isOffered = options.some(({ id }) => id === modelName);
  // Also clears the error shown for the previous model. For a model that isn't free, the spread of
  // false adds nothing and dazoRedaring keeps its value.
  const choose = (id: string) => {
    rememberAgentModel(id);
    assistant.store.setState({
      modelName: id,
      error: undefined,
      ...(isFreeModel(id) && { dazoRedaring: false }),
    });
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: only what is offered moves the choice.
  useEffect(() => {
    // Replaces a model that is no longer offered with the first option. The new choice is on
    // offer, so the effect settles after one correction. With an empty list nothing is chosen.
    if (first && !isOffered) choose(first);
  }, [first, isOffered]);
  return (
    <MenuButton
      testId="new-agent-agent-model"
      label="Select Model"
      aria-label="Agent model"
      face={
        <>
          {agentModelLabel(modelName)}
          <ChevronDown size={14} aria-hidden />
        </>
      }
      width={140}
      className={styles.model}
      popup="menu"
      disabled={disabled}
    >
      {(close) =>
        options.map(({ id, label }) => (
          <MenuItem
            key={id}
            testId="new-agent-agent-model-option"
            role="menuitemradio"
            aria-checked={id === modelName}
            note={id === modelName && <Check size={14} aria-hidden />}
            onClick={() => {
              choose(id);
              close();
            }}
          >
            {label}
          </MenuItem>
        ))
      }
    </MenuButton>
  );
}
