/*
 * Loads the stores of the confirmed company, tracks which one is chosen, and binds it after a
 * confirmation. The list and the choice live in the shared storeBindData, while the tab, keyword
 * and loading flags are local to each use. New lists pass through one function that also resets
 * the choice, and changing the tab or the keyword drops it too. Loads may overlap, so each one
 * checks that it is still the newest before it touches the list.
 */
import { computed, nextTick, onUnmounted, ref, watch } from 'vue'
import type { MessageKey } from '../../../src/i18n/catalogue-keys'
import type { CloudId } from '../../../src/shared/records/cloud'
import { type ActionGroup, newestOnly, useAction } from '../../actions'
import { getTenantStores } from '../../api/merchants'
import { contentOf } from '../../api/sign-in'
import { confirmed, toast } from '../../feedback'
import { t } from '../../i18n'
import { type NamedStore, useOnboardingStore } from '../../stores/onboarding'
import { confirmedTenant } from './confirmed-tenant'

export type BindTab = 'select' | 'create'

/**
 * onBound runs only after confirmStoreBind has reported success; onFillCreateName receives the
 * search keyword as typed.
 */
interface Callbacks {
  onBound: () => void
  onFillCreateName: (name: string) => void
}

/** The stores of the confirmed company, and the choice of the one that this terminal shall serve. */
export function useStoreBind(actions: ActionGroup, { onBound, onFillCreateName }: Callbacks) {
  const onboarding = useOnboardingStore()
  const { tenantConfirmData, storeBindData } = onboarding

  const activeTab = ref<BindTab>('select')
  const isLoadingStores = ref(false)
  const loadError = ref(false)
  const searchKeyword = ref('')

  const tenant = computed(confirmedTenant)
  /** An employee cannot open stores for his company. */
  const canCreateStore = computed(() => tenant.value.role !== 'emp')
  const modeTabs = computed<{ key: BindTab; label: MessageKey }[]>(() => [
    { key: 'select', label: 'onboarding.tabSelectExisting' },
    ...(canCreateStore.value ? [{ key: 'create', label: 'onboarding.tabCreateNew' } as const] : []),
  ])
  // Looked up in the list, so an id that is not in it gives an empty name. isSelected is declared
  // further down, which works because a computed runs only when it is first read.
  const selectedStoreName = computed(() => storeBindData.stores.find(isSelected)?.store_name ?? '')
  const isSelected = ({ store_id }: NamedStore) => store_id === storeBindData.selectedStoreId

  // Without a store this clears the choice: the id becomes null and the name empty.
  function select(store?: NamedStore) {
    storeBindData.selectedStoreId = store?.store_id ?? null
    storeBindData.selectedStoreName = store?.store_name ?? ''
  }

  /** Shows a new list. A single store needs no choice. */
  function show(stores: NamedStore[]) {
    storeBindData.stores = stores
    // One store is chosen at once; with none, or with two or more, the choice is cleared.
    select(stores.length === 1 ? stores[0] : undefined)
  }

  const ask = newestOnly()

  async function loadTenantStores(): Promise<void> {
    // Taken before the early returns, so that even a call that sends no request outdates the ones
    // still running.
    const isNewest = ask()
    const { id, role, stores } = tenant.value
    // An outdated request no longer lowers isLoadingStores itself, so the newer call has to do it
    // here.
    isLoadingStores.value = loadError.value = false
    if (id <= 0) return show([])
    // For an employee the stores come with the confirmed company, and no request is made.
    if (role === 'emp') return show(stores.map(named))
    isLoadingStores.value = true
    try {
      const found = contentOf(await getTenantStores(id)).stores ?? []
      if (isNewest()) show(found.map(named))
    } catch (error) {
      console.error('[StoreBindStep] 加载门店失败:', error)
      // A late failure must not empty the list that a newer call has shown or is about to show.
      if (!isNewest()) return
      show([])
      loadError.value = true
    } finally {
      if (isNewest()) isLoadingStores.value = false
    }
  }

  /** Chooses a store by its name from the list as it is now. Fails when that cannot be read. */
  async function chooseNamed(name: string): Promise<boolean> {
    // Not caught here, so a caller can tell "no such store" (false) from "not known" (an error).
    // The name must come trimmed, since only the list's names are trimmed below; of two equal
    // names the first wins.
    const { stores = [] } = contentOf(await getTenantStores(tenant.value.id))
    const list = stores.map(named)
    const store = list.find(({ store_name }) => store_name.trim() === name)
    if (!store) return false
    switchTab('select')
    await nextTick() // the search that ends here takes the former choice along
    // Has to precede select, because show resets the choice.
    show(list)
    select(store)
    return true
  }

  async function resetBindData() {
    Object.assign(storeBindData, { username: '', password: '', needRegisterDevice: false })
    // Empties the list at once, so the former stores are not on offer while the new ones load.
    show([])
    await loadTenantStores()
  }

  function switchTab(tab: BindTab, keepsKeyword = false) {
    // Leaves early for the tab already open, which keeps its choice and keyword, and for the
    // create tab when the role may not open stores.
    if (tab === activeTab.value || (tab === 'create' && !canCreateStore.value)) return
    activeTab.value = tab
    select()
    if (!keepsKeyword) searchKeyword.value = ''
  }

  function handleCreateFromSearch() {
    onFillCreateName(searchKeyword.value)
    switchTab('create', true)
  }

  const bind = useAction(async () => {
    const store = storeBindData.stores.find(isSelected)
    if (!store) {
      toast.warning(t('onboarding.selectStoreFirst'))
      return
    }
    const name = store.store_name
    const isSure = await confirmed({
      type: 'warning',
      title: t('onboarding.confirmBindTitle', { name }),
      text: t('onboarding.confirmBind', { name }),
      yes: t('onboarding.confirmBindBtn'),
    })
    if (!isSure) return
    // The shared choice may have changed while the question was open. confirmStoreBind gets no
    // argument, so the store that was agreed to is put back first.
    select(store)
    if (await onboarding.confirmStoreBind()) onBound()
  }, actions)

  /** Pressing the chosen store again takes the choice back. */
  function handleStoreClick(storeId: number) {
    if (bind.busy) return
    const store = storeBindData.stores.find(({ store_id }) => store_id === storeId)
    // With store 5 chosen, pressing 5 clears the choice and pressing 8 moves it to 8. An id
    // missing from the list clears it as well.
    select(store && isSelected(store) ? undefined : store)
  }

  // Runs after the change, not within it; this is why chooseNamed waits a tick before it selects.
  watch(searchKeyword, () => select())
  // Compared as a string, so rewriting "12" as 12 does not reload the list and lose the choice.
  watch(() => String(tenantConfirmData.selectedTenantId), loadTenantStores)
  // A list that comes later would take back what was chosen.
  onUnmounted(ask)

  return {
    activeTab,
    isLoadingStores,
    loadError,
    searchKeyword,
    canCreateStore,
    modeTabs,
    selectedStoreName,
    lockedTenantName: computed(() => tenant.value.name),
    bind,
    switchTab,
    handleCreateFromSearch,
    handleStoreClick,
    chooseNamed,
    loadTenantStores,
    resetBindData,
  }
}

/**
 * The id may come under either key, as text or number. store_id wins unless it is missing, empty
 * or 0: "12" becomes 12, and with neither key usable the id is 0.
 */
interface CloudStore {
  store_id?: CloudId
  tenant_store_id?: CloudId
  store_name?: string
}
/** A name of digits comes as a number. */
const named = ({ store_id, tenant_store_id, store_name = '' }: CloudStore): NamedStore => ({
  store_id: Number(store_id || tenant_store_id) || 0,
  store_name: String(store_name),
})
