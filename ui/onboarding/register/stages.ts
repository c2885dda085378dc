/** Where the registration stands, as the wizard's store counts it. */
export const PHONE = 0
export const IDENTITY = 1
export const REGISTERING = 2
export const FORM = 3
export const CREATING = 4
