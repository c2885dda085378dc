/** A store that was just opened, with the account that signs this terminal in there. */
export interface NewStoreAccount {
  tenant_id: number
  tenant_name: string
  store_id: number
  store_name: string
  username: string
  /** lives in memory only */
  password: string
}
