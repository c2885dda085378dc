import { type InjectionKey, inject, provide, watch } from 'vue'
import { type ActionGroup, useActionGroup } from '../actions'

const WIZARD_ACTIONS: InjectionKey<ActionGroup> = Symbol('what runs in the wizard')

/** Called by the wizard's page, which lets nothing else be pressed while the group is busy. */
export function provideWizardActions(): ActionGroup {
  const group = useActionGroup()
  provide(WIZARD_ACTIONS, group)
  return group
}

/**
 * In the whole wizard one thing runs at a time. Each step hands this group to its actions:
 * `useAction(save, useWizardActions())`.
 */
export const useWizardActions = () => inject(WIZARD_ACTIONS, useActionGroup, true)

/**
 * Takes the group for work that no press starts: sending a code once the captcha is solved, or what an
 * action hands on. That action ends first; no press comes between.
 */
export async function alone<Result>(group: ActionGroup, work: () => Promise<Result>) {
  if (group.busy) {
    const isFree = () => !group.busy
    await new Promise<unknown>((free) => watch(isFree, free, { once: true, flush: 'sync' }))
  }
  group.busy = true
  try {
    return await work()
  } finally {
    group.busy = false
  }
}
