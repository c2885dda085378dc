import { computed, ref } from 'vue'
import type { MessageKey } from '../../src/i18n/catalogue-keys'
import { type ActionGroup, useAction } from '../actions'
import type { OpenStoreRequest } from '../api/records'
import { reasonOf, toast } from '../feedback'
import { t } from '../i18n'
import type { OpeningAgent } from './api-agent'
import {
  buildOpenStoreParams,
  checkOpening,
  type OpenedStore,
  type Opener,
  openedStore,
  openingChoice,
  type StoreForm,
  sendOpening,
  speakForStore,
} from './open-store'

/** What `StepOpenStore` offers to the one who shows it. */
export interface FormBridge {
  validate(): Promise<boolean>
  getFormData(): StoreForm | undefined
  resetForm(): void
}

interface Submission {
  /** absent while no form is shown */
  form: () => FormBridge | null | undefined
  opener: () => Opener
  agent: OpeningAgent
  onStoreCreated: (store: OpenedStore, request: OpenStoreRequest) => unknown
  /** while anything else of the group runs, nothing is submitted */
  group?: ActionGroup
  /** false once nobody waits for the store any more: then its account takes nobody's place */
  isWanted?: () => boolean
  /** when a failure says nothing itself */
  otherwise?: MessageKey
}

/** Opens a store with what a merchant has entered in the form. Its failures stand below the form. */
export function useOpenStoreSubmit(submission: Submission) {
  const { form, opener, agent, onStoreCreated } = submission
  const submitError = ref('')
  const formError = ref(false)

  const submit = useAction(async () => {
    submitError.value = ''
    try {
      const request = await requestOfForm()
      if (!request) return
      await checkOpening(request)
      const result = await sendOpening(request, agent)
      if (submission.isWanted?.() === false) return
      const store = openedStore(result, request.domain)
      speakForStore(store)
      await onStoreCreated(store, request)
    } catch (error) {
      submitError.value = reasonOf(
        error,
        t(submission.otherwise ?? 'register.openStoreRequestFailed'),
      )
    }
  }, submission.group)

  async function requestOfForm() {
    const who = opener()
    const choice = openingChoice(who.userType, who.zombieChoice)
    const isValid = choice && (await form()?.validate())
    const data = form()?.getFormData()
    if (isValid && data) return buildOpenStoreParams(who, choice, data, agent.storeParams)
    toast.warning(t('register.fillCompleteInfo'))
  }

  return {
    submitting: computed(() => submit.busy),
    submitError,
    hasFormError: computed(() => formError.value || submitError.value !== ''),
    handleSubmit: () => submit.run(),
    clearSubmitError: () => {
      submitError.value = ''
    },
    handleFormError: (hasError: boolean) => {
      formError.value = hasError
    },
  }
}
