import type { FormItemRule } from 'element-plus'

/** A mobile number of the country that the service is for. */
export const PHONE = /^1[3-9]\d{9}$/
export const PHONE_LENGTH = 11
export const CODE_LENGTH = 6

type Trigger = 'blur' | 'change' | ('blur' | 'change')[]

export const required = (message: string, trigger: Trigger = 'blur'): FormItemRule => ({
  required: true,
  message,
  trigger,
})

/** Two texts: for an empty field, and for one that holds no phone number. */
export const phoneRules = (empty: string, wrong: string): FormItemRule[] => [
  required(empty),
  { pattern: PHONE, message: wrong, trigger: 'blur' },
]
