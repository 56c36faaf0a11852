// The members that every table, view and data entity has without declaring them.

/** The types of the fields by name. */
export const RECORD_FIELDS: Record<string, string> = {
  CreatedBy: 'str',
  CreatedDateTime: 'utcdatetime',
  CreatedTransactionId: 'int64',
  DataAreaId: 'str',
  ModifiedBy: 'str',
  ModifiedDateTime: 'utcdatetime',
  ModifiedTransactionId: 'int64',
  Partition: 'int64',
  RecId: 'int64',
  RecVersion: 'int',
  TableId: 'int',
}

/**
 * The names are separated by exactly one space, because `split` would turn a second one into an
 * empty name. Each part of the text but the last therefore ends in a space: without the one after
 * `company`, the list would hold `companyconcurrencyModel` instead of two methods. The names are
 * sorted without regard to case. Unlike the fields, they carry no types.
 */
export const RECORD_METHODS = (
  'aosValidateDelete aosValidateInsert aosValidateRead aosValidateUpdate canSubmitToWorkflow caption clear company ' +
  'concurrencyModel context data dataSource defaultField defaultRow delete disableCache doDelete doInsert doUpdate ' +
  'equal getFieldValue getPhysicalTableName getSQLStatement initValue insert isFormDataSource isTempDb isTmp ' +
  'joinChild joinParent linkPhysicalTableInstance merge modifiedField modifiedFieldValue next orig postLoad ' +
  'recordLevelSecurity renamePrimaryKey reread selectForUpdate selectLocked selectWithRepeatableRead setConnection ' +
  'setTmp setTmpData skipAosValidation skipBusinessEvents skipDatabaseLog skipDataMethods skipDeleteActions ' +
  'skipDeleteMethod skipEvents skipPostLoad skipTTSCheck takeOwnershipOfTempDBTable toolTipField toolTipRecord ' +
  'update validateDelete validateField validateFieldValue validateWrite wasCached write'
).split(' ')
